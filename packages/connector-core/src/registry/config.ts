/*
 * Turns a routes file, or an object already parsed from one, into a ConnectorConfig.
 * loadRoutesFile reads and parses the text and hands the result to buildConfig, which checks the
 * outer shape and then builds capabilities, endpoints and routes; the routes come last because
 * their registry is given the other two. Faults that leave nothing to build on are thrown as
 * ROUTE_INVALID, while faults in a route's details or in the failover policy are collected in
 * `validation`, so a caller can still look at a faulty file.
 */
import fs from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { deepFreeze, describeError, isRecord } from '#common';
import { ConnectorError, ERROR_CODES } from '../errors.ts';
import {
  type BreakerPolicy,
  type Capability,
  type EnvelopeSpec,
  type Environment,
  type RoutesFile,
  WRITE_FAILOVER_POLICY,
  type WriteFailoverPolicy,
} from '../types.ts';
import { EndpointRegistry } from './endpoints.ts';
import { RouteRegistry, type Validation } from './routes.ts';

export const DEFAULT_ENVELOPE: Readonly<EnvelopeSpec> = deepFreeze({
  codeField: 'code',
  dataField: 'data',
  messageField: 'message',
  successCodes: [0],
  errorCodeField: 'errorCode',
  errorMessageField: 'errorMessage',
});

/** A routes file, ready for use. Nothing in it changes but the health of the endpoints. */
export interface ConnectorConfig {
  filePath: string;
  version: number;
  description: string;
  notes: string[];
  endpoints: EndpointRegistry;
  routes: RouteRegistry;
  capabilities: ReadonlyMap<string, Readonly<Capability>>;
  envelope: EnvelopeSpec;
  breaker: BreakerPolicy;
  secrets: Record<string, string>;
  writeFailoverPolicy: WriteFailoverPolicy;
  failoverOnErrorCodes: string[];
  validation: Validation;
  raw: RoutesFile;
}

export interface BuildOptions {
  filePath?: string;
  env?: Environment;
  now?: () => number;
}

const invalid = (message: string, details?: Record<string, unknown>) =>
  new ConnectorError(ERROR_CODES.ROUTE_INVALID, message, details);

/** Throws where a file makes no sense at all; whatever else is wrong with it stands in `validation`. */
export function buildConfig(parsed: unknown, options: BuildOptions = {}): ConnectorConfig {
  if (!isRecord(parsed)) throw invalid('routes.json 顶层必须是一个对象');
  const file = parsed as RoutesFile;
  const { filePath = '<inline>', env = process.env, now } = options;
  const capabilities = capabilitiesOf(file);
  const { breaker } = file;
  const secrets = file.secrets ?? {};
  // `breaker` may be missing or partial here. The registry fills the gaps from its defaults, which
  // is why the finished policy is read back from `endpoints.breaker` below.
  const endpoints = new EndpointRegistry(listIn(file, 'endpoints'), { breaker, secrets, env, now });
  const routes = new RouteRegistry(listIn(file, 'routes'), { endpoints, capabilities });
  const validation = routes.validate();
  const writeFailoverPolicy = file.writeFailoverPolicy || WRITE_FAILOVER_POLICY.NEVER;
  // An unknown policy joins the errors that the routes produced, and it stays in the config as it
  // was written.
  if (!Object.values(WRITE_FAILOVER_POLICY).includes(writeFailoverPolicy)) {
    validation.errors.push(`writeFailoverPolicy 只能是 never / not_executed，当前 ${writeFailoverPolicy}`);
  }
  // The envelope is merged one level deep: a file that gives only `successCodes: [0, 200]` keeps
  // the default field names, and its list replaces `[0]` as a whole.
  return {
    filePath,
    version: file.version || 1,
    description: file.description ?? '',
    notes: file.notes ?? [],
    endpoints,
    routes,
    capabilities,
    envelope: { ...DEFAULT_ENVELOPE, ...file.envelope },
    breaker: endpoints.breaker,
    secrets,
    writeFailoverPolicy,
    failoverOnErrorCodes: Array.isArray(file.failoverOnErrorCodes) ? [...file.failoverOnErrorCodes] : [],
    validation,
    raw: file,
  };
}

function capabilitiesOf(file: RoutesFile): Map<string, Readonly<Capability>> {
  const capabilities = new Map<string, Readonly<Capability>>();
  for (const capability of listIn(file, 'capabilities')) {
    if (!capability?.id) throw invalid('capabilities 里有一条缺少 id');
    if (capabilities.has(capability.id)) throw invalid(`能力 id 重复：${capability.id}`);
    // Cloned before it is frozen, so that the parsed file, which is kept as `raw`, is not frozen
    // along with it.
    capabilities.set(capability.id, deepFreeze(structuredClone(capability)));
  }
  return capabilities;
}

function listIn<Name extends 'endpoints' | 'capabilities' | 'routes'>(file: RoutesFile, name: Name) {
  // A missing or null list counts as empty; any other value that is no array is thrown out.
  const list = file[name] ?? [];
  if (!Array.isArray(list)) throw invalid(`routes.json 的 ${name} 必须是一个列表`);
  return list as NonNullable<RoutesFile[Name]>;
}

export async function loadRoutesFile(file: string | URL, options: BuildOptions = {}): Promise<ConnectorConfig> {
  const filePath = /^file:/i.test(String(file)) ? fileURLToPath(file) : String(file);
  const text = await fs.readFile(filePath, 'utf8').catch((error) => {
    throw invalid(`读不到路由表：${filePath}（${describeError(error)}）`, { filePath });
  });
  // `filePath` stands after the spread, so the path that was really read wins over one in the
  // options.
  return buildConfig(parse(text, filePath), { ...options, filePath });
}

function parse(text: string, filePath: string): unknown {
  try {
    // JSON.parse rejects a leading byte order mark, and reading as utf8 leaves it in the text.
    return JSON.parse(text.replace(/^\uFEFF/, ''));
  } catch (error) {
    throw invalid(`路由表不是合法 JSON：${filePath}（${describeError(error)}）`, { filePath });
  }
}
