import type { PluginPermissions } from '#contracts/plugins';

interface Hint {
  text: string;
  fix: string;
}

/** What the codes mean with which the gateway refuses to install, update or remove a plugin. */
const INSTALL_ERROR_HINT: Record<string, Hint> = {
  admin_required: {
    text: '需要管理员权限：安装 / 更新 / 卸载插件属于管理员动作，当前账号不是管理员。',
    fix: '两条路：① 用管理员账号登录应用市场（左下角「账号 → 去登录」）；② 让管理员在控制台「使用者与授权」里把该账号的「应用市场」权限改成 admin。改完重新登录一次即可。',
  },
  market_unavailable: {
    text: '插件市场连不上（拉目录失败）。',
    fix: '检查网络或市场地址后点「刷新目录」；离线安装包仍可走「从文件安装」。',
  },
  signature_invalid: {
    text: '安装包签名 / 哈希校验不通过，已拒绝安装。',
    fix: '这不是权限问题：包被改过，或不是本市场签发的，请找发布者重新出包。',
  },
  signature_required: {
    text: '这个包没有签名，已拒绝安装。',
    fix: '只接受市场签名的插件；离线包装请让发布者用市场私钥签名。',
  },
  plugin_not_found: { text: '目录里没有这个插件（或这个版本）。', fix: '点「刷新目录」后再试。' },
  builtin_protected: { text: '内置插件不能卸载。', fix: '内置插件随客户端走，只能停用。' },
  install_failed: { text: '落盘失败。', fix: '检查安装目录写权限与磁盘空间后重试。' },
};

export function hintOf(code: string): Hint {
  const known = Object.hasOwn(INSTALL_ERROR_HINT, code) ? INSTALL_ERROR_HINT[code] : undefined;
  return known ?? { text: `操作失败：${code}`, fix: '把错误码发给管理员排查。' };
}

/** What a plugin of the catalogue may do once it is installed. */
export function permText({ deviceWrite, data = [] }: PluginPermissions = {}): string {
  const texts = [deviceWrite && '可写设备（仍需审批）', data.length && `读数据：${data.join('、')}`];
  return texts.filter(Boolean).join('；') || '无外部权限';
}
