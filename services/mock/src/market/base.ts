import { type FetchResult, withoutSlash } from '#common';
import { servicesConfig } from '#profile';
import * as variables from '../variables.ts';

/** The market that apps are published in; empty while none is set up. */
export function marketBase(): string {
  return servicesConfig().center.base || withoutSlash(variables.marketBase());
}

/** Why the market gave no answer, in words for the user. */
export function silenceOf(base: string, { detail }: Pick<FetchResult, 'detail'>): string {
  return base ? detail : '还没有配置应用中心地址';
}

export function marketSilent(base: string, reply: Pick<FetchResult, 'detail'>): string {
  return `连接应用中心失败：${silenceOf(base, reply)}`;
}
