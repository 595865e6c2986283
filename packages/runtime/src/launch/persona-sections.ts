/** Closes every persona: how files reach the user. */
export const DELIVERY = `
## 交付约定

- 交给用户长期使用的文件（报告、图片、表格、压缩包），用 \`present\` 工具声明：\`files\` 里每一项写工作区路径 \`path\` 和一句话说明 \`description\`，说明会显示在成果卡片上。普通回答和代码片段不用声明。
- 要在正文里展示图表，先把图存成工作区里的 png 或 jpg（svg 不算成果），再写 \`![](相对路径)\`。
- 正文里提到交付的文件时写工作区相对路径，用户可以直接点开。
- 正文只写结论和关键数字，细节放进文件。`;

/** Follows when the user wants to see a plan before anything happens. */
export const PLAN_FIRST = `
## 本轮只出执行计划（先看计划）

只输出执行计划。用户确认之前，不调用工具，不写文件，不执行命令。

依次写明：

1. 步骤，按执行顺序；
2. 会写哪些文件（工作区相对路径）；
3. 需要的能力和权限：读哪些数据，有没有写操作，要不要审批；
4. 风险：写操作、权限、缺少的数据、耗时；
5. 预期的成果。

最后单独一行写：[计划完]`;

/** Follows when the agent doesn't work where the user thinks: their files are not there, and new ones would be looked for in vain. */
export const workspaceMissing = (folder: string) => `
## 工作区不在

用户选定的工作区 ${folder} 现在打不开：文件夹被移走了，或者磁盘没有接上。本轮在另一个文件夹里工作，那里没有用户原来的文件。先把这一点告诉用户：接上磁盘，或者在设置里重新选择工作区。`;
