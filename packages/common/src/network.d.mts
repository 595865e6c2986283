export function networkSettings(env: Record<string, string | undefined>): Record<string, string>;
