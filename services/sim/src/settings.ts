/*
 * Reads the simulator's settings from the environment, where an empty value counts as unset.
 */
import type { FrameSource } from './playback.ts';

const USUAL_PORT = 18083;

export interface Settings {
  host: string;
  port: number;
  frameSource: FrameSource;
}

export function readSettings(env: NodeJS.ProcessEnv): Settings {
  return {
    host: env.SIM_HOST || '127.0.0.1',
    port: Number(env.SIM_PORT || USUAL_PORT),
    frameSource: frameSource(env),
  };
}

/**
 * Anything but exactly `disk` means drawn. The gateway calls this alone, as it needs no host or
 * port from here.
 */
export function frameSource(env: NodeJS.ProcessEnv): FrameSource {
  return env.MOCK_FRAME_SOURCE === 'disk' ? 'disk' : 'drawn';
}
