/*
 * Reads the settings from the environment, runs the web client with them and, once it has started,
 * logs its address, its upstreams and whether a token is set, without the token itself.
 */
import { runService } from '#server';
import { createWebClient } from './service.ts';
import { readSettings } from './settings.ts';

const VERSION = '0.1.0';

const settings = readSettings(process.env);
const running = await runService(createWebClient(settings), { ...settings, name: 'davudov-web' });

const { data, center, env, token } = settings;
const [dataBase, market, environments] = [data, center, env].map(({ base }) => base || '未配置');
console.log(`[davudov-web] ${VERSION} 监听 ${running.url}`);
console.log(`[davudov-web] data=${dataBase} center=${market} env=${environments} auth=${token ? 'on' : 'off'}`);
