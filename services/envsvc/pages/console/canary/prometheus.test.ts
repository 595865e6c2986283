/*
 * Runs the parser over a table of texts and compares the groups it gives in full and in order,
 * covering remarks, line ends, a timestamp, a bad name and escapes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type MetricGroup, parsePrometheus } from './prometheus.ts';

type Labels = [name: string, value: string][];

const group = (name: string, ...samples: [value: string, labels?: Labels][]): MetricGroup => ({
  name,
  help: '',
  type: '',
  samples: samples.map(([value, labels = []]) => ({ labels, value })),
});

test('metrics are read as Prometheus writes them, and what makes no sense is passed over', () => {
  const host: Labels = [['host', 'a']];
  // In the last text `\\n` becomes a backslash and an `n`, not a line break, and `\t` stays two
  // characters because the parser does not resolve it.
  const escaped: Labels = Object.entries({ a: '\\n', b: '"', c: '1\n2', d: '\\t' });
  const cases: [text: string, groups: MetricGroup[]][] = [
    ['', []],
    ['# HELP up nobody\n# TYPE up gauge', []],
    [
      '# HELP up  is it there\r\n# a remark\r\n# TYPE up gauge\r\nup{host="a"} 1 1798761600000\r\n',
      [{ ...group('up', ['1', host]), help: 'is it there', type: 'gauge' }],
    ],
    [
      'time_sum 2.50\n9lives 1\ntime{host = "a",} +Inf\ntime_sum 3',
      [group('time_sum', ['2.50'], ['3']), group('time', ['+Inf', host])],
    ],
    [String.raw`m{a="\\n",b="\"",c="1\n2",d="\t"} 0`, [group('m', ['0', escaped])]],
  ];
  // The text doubles as the message, so a failure shows which case broke.
  for (const [text, groups] of cases) assert.deepEqual(parsePrometheus(text), groups, text);
});
