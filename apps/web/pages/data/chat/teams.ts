/*
 * Asks the gateway for a turn's team, named by two ids.
 */
import * as calls from '#contracts/sessions';
import { askGateway } from '../gateway.ts';

export const turnTeam = (id: string, turnId: string) => askGateway(calls.turnTeam, { id, turnId });
