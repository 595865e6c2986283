import type { AskQuestion } from '#contracts/chat';

export interface PanelOption {
  /** Counted from 1. */
  index: number;
  label: string;
  description: string;
  value: string;
}

/** A question as the panel shows it. */
export interface PanelQuestion {
  id: string;
  status: string;
  header: string;
  question: string;
  options: PanelOption[];
  allowFreeText: boolean;
  multiSelect: boolean;
  page: { index: number; total: number };
}

/** Nothing for an input without a question text. */
export function normalizeQuestion(_question: Partial<AskQuestion> | null | undefined): PanelQuestion | undefined {
  return undefined;
}

/** What was chosen, in words. `selected` counts from 0. */
export function selectionLabel(
  _question: { options: { label?: string }[] } | undefined,
  _choice: { selected: number[]; text: string },
): string {
  return '';
}

export function keyToAction(): undefined {
  return undefined;
}
