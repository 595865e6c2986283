/** All samples of one metric. */
export interface MetricGroup {
  name: string;
  help: string;
  type: string;
  samples: { labels: [name: string, value: string][]; value: string }[];
}

const NAME = '[A-Za-z_:][A-Za-z0-9_:]*';
const ABOUT = new RegExp(`^#\\s+(HELP|TYPE)\\s+(${NAME})\\s*(.*)$`);
const SAMPLE = new RegExp(`^(${NAME})(\\{.*?\\})?\\s+(\\S+)`);

/** Reads the text format of Prometheus. Metrics stay in order; what has no samples or makes no sense is left out. */
export function parsePrometheus(text: string): MetricGroup[] {
  const groups = new Map<string, MetricGroup>();
  const groupOf = (name: string) => {
    const group = groups.get(name) ?? { name, help: '', type: '', samples: [] };
    groups.set(name, group);
    return group;
  };
  for (const line of text.split('\n').map((raw) => raw.trim())) {
    const about = ABOUT.exec(line);
    const sample = SAMPLE.exec(line);
    if (about) groupOf(about[2]!)[about[1] === 'HELP' ? 'help' : 'type'] = about[3]!;
    else if (sample) groupOf(sample[1]!).samples.push({ labels: parseLabels(sample[2]), value: sample[3]! });
  }
  return [...groups.values()].filter(({ samples }) => samples.length > 0);
}

/** The pairs between the braces behind a metric's name. */
export function parseLabels(block = ''): [name: string, value: string][] {
  const pairs = block.matchAll(/([A-Za-z_][A-Za-z0-9_]*)\s*=\s*"((?:\\.|[^"\\])*)"/g);
  return [...pairs].map(([, name, value]) => [
    name!,
    value!.replace(/\\([\\"n])/g, (_, char) => (char === 'n' ? '\n' : char)),
  ]);
}
