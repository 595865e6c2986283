import { toast } from '#kit';
import { desktopBridge } from '../../../client/index.ts';

/** What the desktop program does with a turn's files; a browser has nothing of the kind. */
export const shellArtifacts = () => desktopBridge()?.artifact;

export function revealArtifact(id: string): Promise<void> {
  return onDesktop('reveal', id, '网页形态不支持在本机文件夹中显示', '已在文件夹中显示', '定位失败');
}

export function openArtifactNative(id: string): Promise<void> {
  return onDesktop('open', id, '网页形态不支持用本机应用打开', '已用默认应用打开', '打开失败');
}

/** The desktop host alone turns an id into a path of this machine. */
async function onDesktop(
  action: 'reveal' | 'open',
  id: string,
  absent: string,
  done: string,
  failed: string,
): Promise<void> {
  const host = shellArtifacts();
  if (!host) return toast(absent);
  try {
    const reply = await host[action](id);
    toast(reply.ok ? done : `${failed}：${reply.message || '未知原因'}`);
  } catch (fault) {
    toast(`${failed}：${(fault as Error).message || '本机能力不可用'}`);
  }
}
