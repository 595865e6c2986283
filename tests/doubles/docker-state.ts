// Apart from the rest: the command is started hundreds of times, and loads nothing that it doesn't need.

/** What the command keeps of a container between two calls. */
export interface Container {
  id: string;
  name: string;
  labels: string[];
  /** Whether something passes signals on to the app; else it hears none. */
  init: boolean;
  /** Whether it returns with the engine, also when it was stopped. */
  returns: boolean;
  pid: number;
  port: number | null;
  program: string[];
  env: Record<string, string | undefined>;
  folder: string;
  inode: number;
}

/** The file whose presence says that the engine is away. */
export const AWAY = 'away';

/** The variable by which the engine's own start gets past that: its containers run before it answers anybody. */
export const BY_ENGINE = 'DOUBLE_STARTS';
