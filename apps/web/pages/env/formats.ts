import { html, type TemplateResult } from 'lit';
import type { MyEnvRow } from '#contracts/market-environments';

/** A whole number; a dash for what is none. */
export function fmtInt(value: unknown): string {
  return Number.isFinite(Number(value ?? 0)) ? String(Math.round(Number(value ?? 0))) : '—';
}

/** Memory as `512 MB`, `2 GB` or `1.5 GB`. */
export function fmtMB(value: number): string {
  if (!(value >= 0)) return '—';
  if (value < 1024) return `${Math.round(value)} MB`;
  return `${(value / 1024).toFixed(value % 1024 ? 1 : 0)} GB`;
}

type Size = Pick<MyEnvRow, 'cpu' | 'memMB' | 'diskGB'>;

/** Figures one after the other; a line that is full parts none from its unit. */
export function amounts(...texts: string[]): TemplateResult {
  return html`${texts.map((text, at) => html`${at ? ' · ' : ''}<span class="amount">${text}</span>`)}`;
}

export const sizeText = ({ cpu, memMB, diskGB }: Size): TemplateResult =>
  amounts(`${fmtInt(cpu)} vCPU`, fmtMB(memMB), `${fmtInt(diskGB)} GB`);

/** For tables. */
export const shortSize = ({ cpu, memMB, diskGB }: Size) => `${fmtInt(cpu)}C / ${fmtMB(memMB)} / ${fmtInt(diskGB)}G`;
