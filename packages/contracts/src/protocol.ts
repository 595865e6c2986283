import type { Access, GrantScope, Sensitivity } from '#contracts/authorization';

export type { Access, Sensitivity };

/** A: device data reads; B: video reads; C: writes that need approval; D and E: reserved. */
export type Channel = 'A' | 'B' | 'C' | 'D' | 'E';

/** What is wanted, declared by its meaning alone, never by a URL. */
export interface Capability {
  id: string;
  title: string;
  /** One sentence for the model, which decides by it whether to choose the capability. */
  description: string;
  inputSchema: Record<string, unknown>;
  outputSchema: Record<string, unknown>;
  access: Access;
  sensitivity: Sensitivity;
  channel: Channel;
  version: string;
  /** How finely it can be authorized, for example `系统:BAS`. */
  scope: string[];
}

/** Which machine answers, how it is authenticated, how long to wait, and in which order to fail over. */
export interface Endpoint {
  id: string;
  kind: 'proxy' | 'direct';
  base: string;
  auth: { type: 'AppToken' | 'Bearer'; secretRef: string };
  timeoutMs: number;
  /** Lower is tried first. */
  priority: number;
  healthCheck?: { path: string; intervalMs: number };
}

/** How a capability reaches its endpoints. */
export interface CapabilityRoute {
  capabilityId: string;
  endpointCandidates: string[];
  method: 'GET' | 'POST';
  /** Relative to the endpoint's base. */
  path: string;
  /** From capability input path to interface field path. */
  requestMap?: Record<string, string>;
  /** From interface result path to capability output path. */
  responseMap?: Record<string, string>;
}

export interface CameraInfo {
  cameraId: string;
  name: string;
  projectCode: string;
  locationCode: string;
  systemCode: string;
  deviceCode: string;
  /** The camera's channel on the video platform. */
  gbChannelId: string;
  online: boolean;
}

export interface StreamGrant {
  cameraId: string;
  streamUrl: string;
  /** Milliseconds since 1970. */
  expiresAt: number;
  protocol: 'HLS' | 'WebRTC' | 'FLV' | 'RTSP';
}

/** An app as the contracts describe it. What packages carry and services judge is `PackageManifest`. */
export interface AppManifest {
  appId: string;
  name: string;
  version: string;
  icon?: string;
  publisher: string;
  entry: { type: 'page' | 'flow' | 'agent'; path: string };
  requestedCapabilities: string[];
  requestedScopes: GrantScope;
  minShellVersion: string;
  changelog?: string;
}
