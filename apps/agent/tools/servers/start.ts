import { type Profile, packagesOf } from '../../profile.ts';
import { type ServerCommand, type ServerProcess, startServer } from './process.ts';

interface ServerConfig extends ServerCommand {
  serverName: string;
  toolCallTimeoutMs?: number;
}

/** A tool server that a row of the profile names. */
export interface StartedServer {
  id: string;
  config: ServerConfig;
  /** Rejected when it can't even be tried. */
  process: Promise<ServerProcess>;
}

/** Starts the tool servers of a profile, side by side. Each ends with this process at the latest. */
export function startServers(profile: Profile): StartedServer[] {
  return packagesOf(profile, 'servers').map(({ id, ...row }) => {
    const config = row.config as unknown as ServerConfig;
    const process = Promise.try(startServer, config);
    process.catch(() => {}); // whoever asks for its tools is told
    return { id, config, process };
  });
}
