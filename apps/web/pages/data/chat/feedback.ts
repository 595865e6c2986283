/*
 * Passes a rating to the gateway unchanged and returns the reply.
 */
import * as calls from '#contracts/diagnostics';
import { askGateway } from '../gateway.ts';

export const sendFeedback = (rating: calls.Rating) => askGateway(calls.sendFeedback, {}, rating);
