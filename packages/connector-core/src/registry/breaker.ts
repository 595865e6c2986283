import { ERROR_META, type ErrorCode } from '../errors.ts';
import { type BreakerPolicy, type EndpointHealth, HEALTH_STATE } from '../types.ts';

export const DEFAULT_BREAKER: Readonly<BreakerPolicy> = Object.freeze({
  failureThreshold: 3,
  cooldownMs: 30_000,
  halfOpenMaxTries: 1,
});

/**
 * Keeps requests away from an endpoint that fails.
 * closed: they pass. open: none does, until the cool-down is over. half_open: a few may try.
 */
export interface Breaker {
  health: EndpointHealth;
  /** When a trial ended without telling whether the endpoint is well; 0 when none did. */
  trialWastedAtMs: number;
}

export type Admission =
  { ok: true; halfOpen?: true } | { ok: false; reason: 'cooling' | 'trials_used'; retryAtMs: number };

export function newBreaker(): Breaker {
  return { health: newHealth(), trialWastedAtMs: 0 };
}

export function newHealth(): EndpointHealth {
  return {
    state: HEALTH_STATE.CLOSED,
    consecutiveFailures: 0,
    halfOpenTrials: 0,
    openedAtMs: 0,
    lastFailureAtMs: 0,
    lastSuccessAtMs: 0,
  };
}

/** Asked before each request. */
export function admit(breaker: Breaker, policy: BreakerPolicy, now: number): Admission {
  const { health } = breaker;
  if (health.state === HEALTH_STATE.CLOSED) return { ok: true };
  if (health.state === HEALTH_STATE.OPEN) {
    const retryAtMs = health.openedAtMs + policy.cooldownMs;
    if (now < retryAtMs) return { ok: false, reason: 'cooling', retryAtMs };
    health.state = HEALTH_STATE.HALF_OPEN;
    grantTrials(breaker);
  } else if (breaker.trialWastedAtMs && now >= breaker.trialWastedAtMs + policy.cooldownMs) {
    grantTrials(breaker);
  }
  if (health.halfOpenTrials >= policy.halfOpenMaxTries) {
    return { ok: false, reason: 'trials_used', retryAtMs: now + policy.cooldownMs };
  }
  health.halfOpenTrials++;
  return { ok: true, halfOpen: true };
}

function grantTrials(breaker: Breaker): void {
  breaker.health.halfOpenTrials = 0;
  breaker.trialWastedAtMs = 0;
}

export function recordSuccess(breaker: Breaker, now: number): void {
  breaker.health = { ...newHealth(), lastFailureAtMs: breaker.health.lastFailureAtMs, lastSuccessAtMs: now };
  breaker.trialWastedAtMs = 0;
}

/** A refusal by the upstream's own rules says nothing about the endpoint's health, so it doesn't count. */
export function recordFailure(breaker: Breaker, policy: BreakerPolicy, code: ErrorCode, now: number): void {
  const { health } = breaker;
  health.lastFailureAtMs = now;
  health.lastErrorCode = code;
  const halfOpen = health.state === HEALTH_STATE.HALF_OPEN;
  if (!ERROR_META[code]?.countsTowardBreaker) {
    if (halfOpen) breaker.trialWastedAtMs = now;
    return;
  }
  health.consecutiveFailures++;
  if (!halfOpen && health.consecutiveFailures < policy.failureThreshold) return;
  health.state = HEALTH_STATE.OPEN;
  health.openedAtMs = now;
}
