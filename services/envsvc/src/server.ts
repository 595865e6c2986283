import { describeError } from '#common';
import { endOnSignal, outliveFaults } from '#server';
import { VERSION } from './routes/about.ts';
import { createEnvironmentService } from './service.ts';
import { readSettings } from './settings.ts';

const settings = readSettings(process.env);
const { host, port, driver, hosts } = settings;
console.log(`[env] hosts=${hosts.map(({ id, executable }) => (executable ? id : `${id}:ro`)).join(',')}`);

const service = createEnvironmentService(settings);
const running = await service.listen({ host, port }).catch((error) => {
  console.error(`[envsvc] 监听失败 ${host}:${port} — ${describeError(error)}`);
  process.exit(1);
});
outliveFaults('envsvc');
endOnSignal(running);
console.log(`[envsvc] v${VERSION} 驱动=${driver} 监听 http://${host}:${running.port}/env/ 数据=${settings.data}`);
