/*
 * Asks the gateway's update check about a version, with the platform fixed to `win-x64`.
 */
import * as calls from '#contracts/updates';
import { askGateway } from '../gateway.ts';

const LIMIT_MS = 6000;

export const updateCheck = (current: string) =>
  askGateway(calls.updateCheck, {}, { current, platform: 'win-x64' }, { timeoutMs: LIMIT_MS });
