import { codeRoot } from '#common';
import { servicesConfig } from '#profile';
import { resolveModelConfig } from '#runtime';
import { readUpdateConfig } from '#runtime/update-core';

/** Whom the client will ask outside of this machine, as far as it is set up. */
export function ownAddresses(): string[] {
  const { center, data, env } = servicesConfig();
  const feeds = readUpdateConfig(codeRoot).config.feed;
  return [resolveModelConfig().baseUrl, center.base, data.base, env.base, ...feeds].filter((one) => URL.canParse(one));
}
