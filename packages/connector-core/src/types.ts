import type { ErrorCode } from './errors.ts';

/** A capability says what a caller wants; it knows no address, method or field name of an interface. */
export interface Capability {
  /** Dotted: domain, object, action, as `iot.device.get_properties`. */
  id: string;
  title?: string;
  /** One sentence for the model, by which it picks the capability. */
  description?: string;
  inputSchema?: ObjectSchema;
  outputSchema?: ObjectSchema;
  access?: Access;
  sensitivity?: Sensitivity;
  channel?: Channel;
  version?: string;
  /** Entries such as `线路:PJ01`. */
  scope?: string[];
}

export interface ObjectSchema {
  type?: string;
  properties?: Record<string, { type?: string; description?: string }>;
  required?: string[];
  [keyword: string]: unknown;
}

/** A route says which endpoints serve a capability, on which path, and how its fields are carried across. */
export interface CapabilityRoute {
  capabilityId: string;
  endpointCandidates: string[];
  method: 'GET' | 'POST';
  /** Behind the endpoint's base, so without the interface's prefix. */
  path: string;
  requestMap?: FieldMap | null;
  responseMap?: FieldMap | null;
}

/** From source path to target path, as `items[].message` to `alerts[].text`. */
export type FieldMap = Record<string, string>;

/** An endpoint says which machine is called, how it knows us, and when its turn comes. */
export interface Endpoint {
  id: string;
  kind: 'proxy' | 'direct';
  /** With the prefix of the interface; `${NAME}` and `${NAME:-default}` are filled in from the environment. */
  base: string;
  auth?: { type?: 'AppToken' | 'Bearer'; secretRef?: string };
  timeoutMs?: number;
  /** Smaller is tried first. */
  priority: number;
  /** `path` stands behind the origin, not behind the base. */
  healthCheck?: { path?: string; intervalMs?: number };
}

/** How the interface's replies are read. An empty field name switches that reading off. */
export interface EnvelopeSpec {
  codeField: string | null;
  dataField: string | null;
  messageField: string | null;
  successCodes: unknown[];
  errorCodeField: string | null;
  errorMessageField: string | null;
}

export interface BreakerPolicy {
  /** Counted failures in a row that open a breaker. */
  failureThreshold: number;
  /** How long an open breaker keeps requests away. */
  cooldownMs: number;
  /** Requests that may try the endpoint afterwards. */
  halfOpenMaxTries: number;
}

export interface RoutesFile {
  version?: number;
  description?: string;
  notes?: string[];
  envelope?: Partial<EnvelopeSpec>;
  breaker?: Partial<BreakerPolicy>;
  writeFailoverPolicy?: WriteFailoverPolicy;
  failoverOnErrorCodes?: string[];
  secrets?: Record<string, string>;
  endpoints?: Endpoint[];
  capabilities?: Capability[];
  routes?: CapabilityRoute[];
}

export interface EndpointHealth {
  state: HealthState;
  /** Counted failures since the last success. */
  consecutiveFailures: number;
  /** Trials let through since the breaker became half open. */
  halfOpenTrials: number;
  /** Times in milliseconds; 0 means never, or not since the last success. */
  openedAtMs: number;
  lastFailureAtMs: number;
  lastSuccessAtMs: number;
  lastErrorCode?: ErrorCode;
}

export const ACCESS = Object.freeze({ READ: 'read', WRITE: 'write' } as const);
export const ENDPOINT_KIND = Object.freeze({ PROXY: 'proxy', DIRECT: 'direct' } as const);
export const HEALTH_STATE = Object.freeze({ CLOSED: 'closed', OPEN: 'open', HALF_OPEN: 'half_open' } as const);
export const WRITE_FAILOVER_POLICY = Object.freeze({ NEVER: 'never', NOT_EXECUTED: 'not_executed' } as const);

type ValueOf<T> = T[keyof T];
export type Access = ValueOf<typeof ACCESS>;
export type HealthState = ValueOf<typeof HEALTH_STATE>;
export type WriteFailoverPolicy = ValueOf<typeof WRITE_FAILOVER_POLICY>;
/** P1 is the highest. */
export type Sensitivity = 'P1' | 'P2' | 'P3';
/** A reads devices, B reads video, C writes with an approval; D and E are reserved. */
export type Channel = 'A' | 'B' | 'C' | 'D' | 'E';
export type Environment = Record<string, string | undefined>;

export function isWrite(capability: Pick<Capability, 'access'> | null | undefined): boolean {
  return capability?.access === ACCESS.WRITE;
}
