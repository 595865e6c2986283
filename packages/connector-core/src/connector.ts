/*
 * Assembles a connector from a routes file and offers its capabilities through one object.
 * `createConnector` loads or builds the configuration, stops on errors if it is strict, and gives
 * the same configuration to the invoker and to the `Connector`. From then on calls go to the
 * invoker, listings to the catalogue functions, and questions of health to the endpoints in the
 * configuration.
 */
import { fileURLToPath } from 'node:url';
import {
  buildCatalog,
  type Catalog,
  type CatalogItem,
  capabilityView,
  type ModelView,
  modelView,
  orphanRoutes,
  renderCatalogText,
  unmappedCapabilities,
} from './catalog.ts';
import { ConnectorError, ERROR_CODES } from './errors.ts';
import {
  createInvoker,
  type HttpClient,
  type InvokeOptions,
  type InvokeResult,
  type Invoker,
  type InvokeSuccess,
  type Logger,
} from './invoke.ts';
import {
  buildConfig,
  type ConnectorConfig,
  type EndpointListItem,
  type HealthProbeResult,
  type HealthSnapshotItem,
  loadRoutesFile,
  type Validation,
} from './registry.ts';
import type { BreakerPolicy, CapabilityRoute, Environment, RoutesFile, WriteFailoverPolicy } from './types.ts';

/**
 * Resolved from this module's own place, so the working directory of the process does not matter.
 */
export const DEFAULT_ROUTES_PATH = fileURLToPath(new URL('../routes.json', import.meta.url));

export interface ConnectorOptions {
  routesPath?: string;
  /** A routes file that was parsed already, instead of `routesPath`. */
  config?: RoutesFile;
  /** Where bases and secrets are looked up. */
  env?: Environment;
  /** False: a file with errors serves as far as it goes. */
  strict?: boolean;
  logger?: Logger;
  fetchImpl?: HttpClient;
}

/** What can be said of a connector without giving away a secret. */
export interface ConnectorSummary {
  routesFile: string;
  version: number;
  endpoints: EndpointListItem[];
  stats: Catalog['stats'];
  writeFailoverPolicy: WriteFailoverPolicy;
  breaker: BreakerPolicy;
  warnings: string[];
  errors: string[];
}

/** Capabilities of the owner's systems: call them, list them, see whether the endpoints are well. */
export class Connector {
  readonly config: ConnectorConfig;
  readonly invoker: Invoker;
  /**
   * The same object as `config.validation`, not a copy.
   */
  readonly validation: Validation;

  /**
   * Does not look at validation errors; the strict check is in `createConnector`, so a connector
   * built directly serves a faulty configuration.
   */
  constructor(config: ConnectorConfig, invoker: Invoker) {
    this.config = config;
    this.invoker = invoker;
    this.validation = config.validation;
  }

  /**
   * A failed call can come back as a result with `ok` false, so callers must check that before
   * they use it; `invokeOrThrow` promises a success alone.
   */
  invoke(capabilityId: string, args: Record<string, unknown> = {}, options: InvokeOptions = {}): Promise<InvokeResult> {
    return this.invoker.invoke(capabilityId, args, options);
  }

  invokeOrThrow(
    capabilityId: string,
    args: Record<string, unknown> = {},
    options: InvokeOptions = {},
  ): Promise<InvokeSuccess> {
    return this.invoker.invokeOrThrow(capabilityId, args, options);
  }

  /**
   * Built anew at each call, as are the listings and summaries that rest on it; keep the result
   * when several questions concern the same moment.
   */
  catalog(): Catalog {
    return buildCatalog(this.config);
  }

  capability(capabilityId: string): CatalogItem | undefined {
    return capabilityView(this.config, capabilityId);
  }

  /**
   * Includes capabilities without a route, and `ModelView` has no field that tells them apart.
   */
  modelCatalog(): ModelView[] {
    return this.catalog().items.map(modelView);
  }

  unmapped(): CatalogItem[] {
    return unmappedCapabilities(this.config);
  }

  orphanRoutes(): Readonly<CapabilityRoute>[] {
    return orphanRoutes(this.config);
  }

  health(): HealthSnapshotItem[] {
    return this.config.endpoints.healthSnapshot();
  }

  /**
   * Asks one endpoint after another, so the waits add up and the results keep the order of the
   * list. If one check rejects, the remaining ones are not made.
   */
  async healthCheckAll(): Promise<HealthProbeResult[]> {
    const { endpoints } = this.config;
    const results: HealthProbeResult[] = [];
    for (const { id } of endpoints.list()) results.push(await endpoints.healthCheck(id));
    return results;
  }

  renderCatalog(): string {
    return renderCatalogText(this.catalog());
  }

  /**
   * The lists of warnings and errors are those of the configuration itself, so a caller should not
   * change them.
   */
  describe(): ConnectorSummary {
    const { filePath, version, endpoints, writeFailoverPolicy, breaker } = this.config;
    return {
      routesFile: filePath,
      version,
      endpoints: endpoints.list(),
      stats: this.catalog().stats,
      writeFailoverPolicy,
      breaker,
      warnings: this.validation.warnings,
      errors: this.validation.errors,
    };
  }
}

/** Reads the routes file once; a changed file takes a new connector. */
export async function createConnector(options: ConnectorOptions = {}): Promise<Connector> {
  // A given `config` wins over `routesPath`, and no file is read then. `process.env` is the
  // default only when `env` is left out: an empty record stays empty.
  const { routesPath = DEFAULT_ROUTES_PATH, env = process.env, strict = true, logger, fetchImpl } = options;
  const config = options.config ? buildConfig(options.config, { env }) : await loadRoutesFile(routesPath, { env });
  const { errors, warnings } = config.validation;
  // Warnings never stop the start. Errors do unless `strict` is false, and then they remain
  // readable in `validation`.
  if (strict && errors.length > 0) {
    const list = errors.map((error) => `\n- ${error}`).join('');
    const message = `路由表校验失败（${config.filePath}）：${list}`;
    throw new ConnectorError(ERROR_CODES.ROUTE_INVALID, message, { errors, warnings });
  }
  return new Connector(config, createInvoker(config, { logger, fetchImpl }));
}
