/*
 * Turns a changed file's state, line counts and size into the short texts of the comparison. A
 * state without an entry of its own gets a general label and an empty hint.
 */
import { CHANGE_STATUS_MESSAGE, type ChangeDiff, type ChangeRow } from '#contracts/outcomes';
import { fileSize } from '#kit';

export const CHANGE_STATUS_LABEL: Record<string, string> = {
  added: '新增',
  modified: '修改',
  binary: '二进制',
  too_large: '过大',
};

export const CHANGE_STATUS_HINT: Record<string, string> = CHANGE_STATUS_MESSAGE;

export function statusLabel(status: string): string {
  return CHANGE_STATUS_LABEL[status] ?? '改动';
}

/** What a file's state means, in a sentence. */
export function statusHint({ status, message }: Pick<ChangeDiff, 'status' | 'message'>): string {
  // The file's own message counts only where its lines cannot be compared.
  return (!isText(status) && message) || CHANGE_STATUS_HINT[status] || '';
}

/** Whether a file's lines can be compared; the others are only named. */
export function isText(status: string): boolean {
  return status === 'added' || status === 'modified';
}

export function statTextOf({ status, add, del }: Pick<ChangeRow, 'status' | 'add' | 'del'>): string {
  return status === 'binary' || status === 'too_large' ? statusLabel(status) : `+${add} −${del}`;
}

export function sizeTextOf(bytes: unknown): string {
  // `Number.isFinite` converts nothing, so null and the string "12" give an empty text, as do
  // negative numbers; 0 is a size.
  return Number.isFinite(bytes) && Number(bytes) >= 0 ? fileSize(bytes) : '';
}
