/*
 * Reads and sets the model and the runtime's settings through the gateway. Calls with `slowly`
 * wait 15 seconds, longer than the gateway's own ten, so that its word about a silent vendor can
 * still arrive.
 */
import * as calls from '#contracts/settings';
import { askGateway } from '../gateway.ts';

/** The gateway asks the model's vendor, and gives up after ten seconds. */
const slowly = { timeoutMs: 15_000 };

export const modelList = () => askGateway(calls.modelList, {}, null, slowly);
export const chooseModel = (model: string) => askGateway(calls.chooseModel, {}, { model }, slowly);
export const modelSettings = () => askGateway(calls.modelSettings);
export const runtimeSettings = () => askGateway(calls.runtimeSettings);
export const saveRuntimeSettings = (change: calls.RuntimeChange) => askGateway(calls.saveRuntimeSettings, {}, change);
export const testModel = () => askGateway(calls.testModel, {}, null, slowly);
