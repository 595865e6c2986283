import type { AskDoneEvent, AskQuestion } from '#contracts/chat';

/** Opens the panel for a waiting question of a job (the page's active job when none is named). */
export function openAskPanel(_question: AskQuestion, _jobId?: string): void {}

export function closeAskPanel(): void {}

/** Closes the panel of a settled question and writes down, once, how it ended. */
export function onAskDone(_event: AskDoneEvent): void {}

/** Appends a line about a choice of the user's to the conversation. */
export function askNotice(_text: string): void {}

/** Forgets which questions have their line; called whenever the conversation is emptied. */
export function clearAskNotices(): void {}
