// Writes simulated rail networks for the data catalogue: node scripts/run.mjs tools/gen-rail-catalog.ts [folder]
// The services show them with CATALOG_SOURCE=seed, and CATALOG_DIR where they lie in a folder of their own.
import path from 'node:path';
import { installPath, replaceFile } from '#common';
import { type RailSize, railCatalog } from './rail-catalog/catalog.ts';

const SIZES: RailSize[] = [
  { scale: 'S', scaleLabel: '小网（1 线 6 站）', stations: [6], devices: 1200 },
  { scale: 'M', scaleLabel: '中网（2 线 50 站）', stations: [28, 22], devices: 20_000 },
  { scale: 'L', scaleLabel: '大网（3 线 81 站）', stations: [32, 27, 22], devices: 65_061 },
];

const folder = path.resolve(process.argv[2] || process.env.CATALOG_DIR || installPath('var', 'catalog'));
for (const size of SIZES) {
  const { summary, nodes, cells } = railCatalog(size);
  for (const [part, content] of Object.entries({ summary, network: { nodes }, cells: { cells } })) {
    replaceFile(path.join(folder, `rail-${part}-${size.scale}.json`), `${JSON.stringify(content)}\n`, { flush: false });
  }
  const { devices, cells: counts } = summary.catalog;
  console.log(`${size.scale}  ${devices} 台设备，${counts.total} 格（缺 ${counts.missing}，不涉及 ${counts.na}）`);
}
console.log(folder);
