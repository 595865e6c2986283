/*
 * Runs the probe from the arguments to the exit code: it picks the endpoints to compare with,
 * settles the target, knocks on the paths, looks for the service's own description if wanted, and
 * prints the comparison. Code 2 means that the endpoint or the target could not be settled.
 */
import { createConnector } from '../connector.ts';
import { compare } from './probe/compare.ts';
import { findDocument, probePaths } from './probe/knock.ts';
import { readProbeOptions, USAGE } from './probe/options.ts';
import { reportText } from './probe/report.ts';
import { targetOf } from './probe/target.ts';

/** Tells which interfaces a base really serves, and whether the routes file still agrees with it. */
export async function probe(args: string[]): Promise<number> {
  const options = readProbeOptions(args);
  if (options.help) {
    console.log(USAGE);
    return 0;
  }
  // This `strict` is separate from `options.strict`, which only bears on the exit code.
  const connector = await createConnector({ routesPath: options.routes, strict: false });
  const all = connector.config.endpoints.list();
  const registered = options.endpoint ? all.filter(({ id }) => id === options.endpoint) : all;
  if (options.endpoint && registered.length === 0) {
    console.error(`未注册的端点：${options.endpoint}（可用：${all.map(({ id }) => id).join('、')}）`);
    return 2;
  }
  const target = targetOf(connector, registered, options);
  if (!target) {
    console.error(USAGE);
    return 2;
  }
  // Taken before the probes, so the elapsed time covers the search for the document too.
  const startedAt = Date.now();
  const results = await probePaths(target, options);
  const document = options.openapi ? await findDocument(target, options.timeoutMs) : null;
  const report = compare(connector, target, results, document, startedAt);
  console.log(
    options.json ? JSON.stringify(report, null, 2) : reportText(report, target, results, options.includeWrites),
  );
  // The two counts are added before the comparison: under `--strict`, 0 dead routes and 2 unmapped
  // capabilities give 1. Added interfaces don't count.
  return options.strict && report.dead.length + report.unmappedCapabilities.length > 0 ? 1 : 0;
}
