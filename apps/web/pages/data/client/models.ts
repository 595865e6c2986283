import type { ConnectionTest, ModelList, ModelSettings, RuntimeSettings } from '#contracts/settings';
import type { Reply } from '#kit';
import { askGateway } from '../gateway.ts';

/** The gateway asks the model's vendor, and gives up after ten seconds. */
const VENDOR_MS = 15_000;

/** The models to choose from, and the one that turns run with now. */
export function modelList(): Promise<Reply<ModelList>> {
  return askGateway('/models', { timeoutMs: VENDOR_MS });
}

export function chooseModel(model: string): Promise<Reply<{ model: string }>> {
  return askGateway('/config/model', { body: { model }, timeoutMs: VENDOR_MS });
}

/** What the model can do, for a page that talks to it. */
export function modelSettings(): Promise<Reply<ModelSettings>> {
  return askGateway('/config/model');
}

/** Where the model is, what is known of its key, and how patient a turn is. */
export function runtimeSettings(): Promise<Reply<RuntimeSettings>> {
  return askGateway('/config/runtime');
}

/** Changes the settings that are given. An empty key removes the stored one. */
export function saveRuntimeSettings(
  change: Partial<RuntimeSettings> & { apiKey?: string },
): Promise<Reply<RuntimeSettings>> {
  return askGateway('/config/runtime', { body: change });
}

/** Whether the model endpoint, as it is stored, answers to the key. */
export function testModel(): Promise<Reply<ConnectionTest>> {
  return askGateway('/config/test', { body: {}, timeoutMs: VENDOR_MS });
}
