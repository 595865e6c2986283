/*
 * Runs the sections of the acceptance check one after another on a shared lab, prints a summary
 * and returns the items. The sections return nothing that is used here: what they find is read
 * from `lab.items` once the last has ended.
 */
import { checkChat } from './chat.ts';
import { checkData } from './data.ts';
import { checkDelivery } from './delivery.ts';
import { checkInterfaces, checkSurroundings } from './interfaces.ts';
import { DEVICE, type Item, type ItemState, type LabOptions, openLab } from './lab.ts';
import { checkReliability } from './reliability.ts';
import { checkRights } from './rights.ts';

/**
 * The order of the keys is the order of the run and of the printed titles.
 */
const SECTIONS = {
  前置: checkSurroundings,
  'A 接口层': checkInterfaces,
  'B 数据层': checkData,
  'C 授权 / D 审计 / E 界面': checkRights,
  'F 可靠性': checkReliability,
  'G 交付': checkDelivery,
  'I 智能体对话': checkChat,
};

/** Looks at everything that a system with one device must be able to do, and gives what was found. */
export async function acceptDevice(options: LabOptions): Promise<Item[]> {
  const lab = openLab(options);
  const { gateway, engine } = lab.options;
  console.log(`\n[单设备验收] mock=${gateway}  engine=${engine}  device=${DEVICE}\n`);
  for (const [index, [title, section]] of Object.entries(SECTIONS).entries()) {
    console.log(`${index ? '\n' : ''}${title}`);
    // Awaited before the next begins, so printed lines stay under their title. A section that
    // throws ends the run without a summary.
    await section(lab);
  }
  const all = lab.items;
  const count = (state: ItemState) => all.filter((item) => item.state === state).length;
  const [pass, fail, pending] = [count('pass'), count('fail'), count('pending')];
  console.log(`\n汇总：✅ ${pass} 通过  ❌ ${fail} 失败  ⏳ ${pending} 待实现（共 ${all.length} 条）`);
  // Pending items are counted above but not listed as failures.
  const failed = all.filter(({ state }) => state === 'fail').map(({ id }) => id);
  if (fail) console.log(`失败项：${failed.join(', ')}\n`);
  return all;
}
