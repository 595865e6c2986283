import type { ArtifactRecord } from '#contracts/chat';

/** An artifact as it comes from an event, the history or the page's cache: any field but the id may be missing. */
export type ArtifactInput = Partial<ArtifactRecord>;

/**
 * Merges artifacts into a bot bubble's cards and gives the number of cards added or drawn anew.
 * `final`: the list is the turn's last word and replaces all cards in its order.
 */
export function mergeArts(
  _bubble: HTMLElement | null,
  _list: ArtifactInput[],
  _options: { final?: boolean } = {},
): number {
  return 0;
}
