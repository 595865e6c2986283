import { html, type TemplateResult } from 'lit';
import { ifDefined } from 'lit/directives/if-defined.js';
import { ENV_TYPE_LABEL } from '#contracts/environments';
import type { MyEnvRow } from '#contracts/market-environments';
import { statusTag, type Tone, toastFor, whileBusy } from '#kit';
import { textOf } from '../shared/labels.ts';
import { isReadOnly, RO_TIP } from './session.ts';

export const toast = toastFor(3200);

const TYPE_TONE: Record<string, Tone> = { dev: 'info', staging: 'warn', prod: 'bad' };

export function typeTag(type: string | null): TemplateResult {
  return statusTag(TYPE_TONE[type ?? ''] ?? 'plain', type ? textOf(ENV_TYPE_LABEL, type) : '未分类');
}

export function sizeText({ cpu, memMB, diskGB }: Pick<MyEnvRow, 'cpu' | 'memMB' | 'diskGB'>): string {
  return `${cpu}C / ${memMB}MB / ${diskGB}G`;
}

interface Work {
  label: string;
  /** Asks first, where that is called for; false when the answer was no. */
  ask?: () => Promise<unknown>;
  run: (answer: unknown) => Promise<void>;
  look?: string;
  tip?: string;
}

/** A button that changes something; viewers see it and can't use it. It is busy only once the question is answered. */
export function workButton({ label, ask, run, look = 'small', tip }: Work): TemplateResult {
  const work = async ({ currentTarget }: Event) => {
    if (isReadOnly) return toast(RO_TIP, 'warn');
    if ((currentTarget as HTMLElement).ariaBusy === 'true') return;
    const answer = ask ? await ask() : true;
    if (answer) await whileBusy(() => run(answer))({ currentTarget } as Event);
  };
  return html`<button type="button" class=${look} ?disabled=${isReadOnly} title=${ifDefined(isReadOnly ? RO_TIP : tip)}
    @click=${work}>${label}</button>`;
}
