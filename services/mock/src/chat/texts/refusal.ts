/** Why a turn request is refused: a code for programs and a Chinese text for people. */
export interface Refusal {
  error: string;
  message: string;
}

export function isRefusal(value: object): value is Refusal {
  return 'error' in value;
}
