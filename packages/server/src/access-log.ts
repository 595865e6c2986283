import { describeError, journal, type RotationOptions } from '#common';

export type LogRotation = Pick<RotationOptions, 'maxBytes' | 'keepFiles' | 'keepDays'>;

/** Writes one line a request. A log that can't be written warns and never costs anybody the reply. */
export function accessLog<Entry extends object>(
  file: string,
  rotation: LogRotation = {},
  onWarn: (text: string) => void = () => {},
) {
  const log = journal<Entry>(file, { rotate: rotation });
  return (entry: Entry): void => {
    try {
      log.append(entry);
    } catch (error) {
      onWarn(`访问日志写入失败（业务未受影响）: ${describeError(error)}`);
    }
  };
}
