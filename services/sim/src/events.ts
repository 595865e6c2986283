/*
 * Turns the daily alarms of the seed into dated events and answers queries and counts over them.
 * Each alarm yields exactly one event, its latest occurrence up to now, so a wider time range
 * never brings older repeats. The events are computed anew on each call and nothing is stored; the
 * statistics count whatever list they are handed.
 */
import { numberOf, textOf } from '#common';
import type { Args } from './northbound.ts';
import { alarms, devices, names } from './seed.ts';

const DAY_MS = 86_400_000;

export interface AlarmEvent {
  eventId: string;
  message: string;
  severityCode: string;
  eventTypeCode: string;
  category: 'business' | 'system';
  occurredAtMs: number;
  projectCode: string;
  locationCode: string;
  locationName: string;
  deviceCode: string;
  deviceName: string;
}

/** The events of the last 24 hours that a caller's conditions leave over, newest first. */
export function eventsFor(args: Args, now = Date.now()): AlarmEvent[] {
  // A missing or zero bound falls back: the start to the epoch, the end to now.
  const from = numberOf(args.startTime) || 0;
  const to = numberOf(args.endTime) || now;
  // Conditions that come out empty are dropped here, so they do not filter at all.
  const wanted = (['deviceCode', 'category', 'severityCode', 'projectCode', 'locationCode'] as const).filter((name) =>
    textOf(args[name]),
  );
  return alarms
    .map((alarm) => lastOccurrence(alarm, now))
    .filter((event) => event.occurredAtMs >= from && event.occurredAtMs <= to)
    .filter((event) => wanted.every((name) => event[name] === textOf(args[name])))
    .sort((a, b) => b.occurredAtMs - a.occurredAtMs);
}

function lastOccurrence({ minute, ...alarm }: (typeof alarms)[number], now: number): AlarmEvent {
  // Subtracting the minute before rounding down picks yesterday while today's minute is still
  // ahead. Minute 135 is 02:15 UTC: at 02:00 the event is yesterday's, from 02:15 on it is
  // today's. The id holds day and minute, so it stays the same between queries until the alarm
  // recurs.
  const day = Math.floor((now - minute * 60_000) / DAY_MS);
  const { name: deviceName, projectCode, locationCode } = devices.find(({ code }) => code === alarm.deviceCode)!;
  return {
    eventId: `EVT-${day}-${minute}`,
    ...alarm,
    category: alarm.eventTypeCode === 'communication' ? 'system' : 'business',
    occurredAtMs: day * DAY_MS + minute * 60_000,
    projectCode,
    locationCode,
    locationName: names[locationCode]!,
    deviceName,
  };
}

export function statisticsOf(events: AlarmEvent[]) {
  // The zeros keep severities without events in the answer. A new severity code in the seed needs
  // its entry here, since the loop increments without creating one.
  const bySeverity: Record<string, number> = { critical: 0, major: 0, minor: 0, notice: 0 };
  for (const event of events) bySeverity[event.severityCode]!++;
  return { total: events.length, bySeverity };
}
