/*
 * Checks that the files the model hands over exist, and answers with their number alone. Nothing
 * is copied or sent here: a missing file or an empty list makes the call fail, so the model hears
 * of it.
 */
import fs from 'node:fs';
import { isRecord } from '#common/text';
import { inputOf, locate, type Tool, type ToolInput, type Workspace } from './tool.ts';

/** The model declares what it hands over; whoever started the turn collects the files from this call. */
export function presentTool(workspace: Workspace): Tool {
  return {
    name: 'present',
    description: '把做好的文件交付给用户（报告、图片、表格、压缩包等），文件会显示为结果卡片。',
    input_schema: inputOf({
      files: {
        type: 'array',
        items: inputOf({ path: '工作区内的文件路径', description: '一句话说明，显示在卡片上' }),
      },
    }),
    run(input) {
      const names = presented(input);
      const missing = names.filter((name) => !fs.existsSync(locate({ ...workspace, free: false }, name)));
      if (missing.length) throw new Error(`没有这些文件：${missing.join('、')}`);
      return `已交付 ${names.length} 个文件`;
    },
  };
}

function presented(input: ToolInput): string[] {
  const files = Array.isArray(input.files) ? input.files : [];
  // Takes bare strings as well as objects: `['a.pdf', { path: 'b.png' }, {}]` becomes `['a.pdf',
  // 'b.png', '']`, and that empty name is refused below.
  const names = files.map((file) => String((isRecord(file) ? file.path : file) ?? ''));
  if (!names.length || names.includes('')) throw new Error('files 至少要有一项，每项都要有 path');
  return names;
}
