// Serves the client's pages and forwards their calls to the services of the active profile.
// node scripts/run.mjs scripts/serve-web.ts [port]
import { startPageServer } from '#page-server';

await startPageServer({ port: Number(process.argv[2] || process.env.WEB_PORT || 18090) });

process.on('disconnect', () => process.exit()); // the desktop program that started it is gone
