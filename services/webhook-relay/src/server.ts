/*
 * Builds the relay from environment settings, waits for it to start, then logs its address and
 * targets, saying of the token just whether one is set.
 */
import { numberOf } from '#common';
import { runService } from '#server';
import { loadConfig } from './config.ts';
import { createRelay } from './service.ts';

const VERSION = '0.1.0';

const config = loadConfig(process.env);
const host = process.env.RELAY_HOST || '127.0.0.1';
const port = numberOf(process.env.RELAY_PORT) || 18_340;

await runService(createRelay(config), { host, port, name: 'relay' });

/**
 * A target without a type counts as generic, and one without an id goes by its type.
 */
const targets = config.targets.map(({ type = 'generic', id = type }) => `${id}:${type}`);
console.log(`[davudov-webhook-relay] ${VERSION} 监听 http://${host}:${port}`);
console.log(
  `[relay] targets=${targets.length}（${targets.join(', ') || '未配置'}）token=${config.token ? 'on' : 'off'}`,
);
