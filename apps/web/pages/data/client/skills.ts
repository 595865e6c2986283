/*
 * Reads the skill list and one skill's text through the gateway.
 */
import * as calls from '#contracts/settings';
import { askGateway } from '../gateway.ts';

export const skillList = () => askGateway(calls.skillList);
export const skillText = (id: string) => askGateway(calls.skillText, { id });
