import { Refusal } from '#common';
import type { Answer } from '#server';
import type { Settings } from '../../settings.ts';
import { dataForbidden, releaseForbidden } from './forbidden.ts';
import type { Target } from './upstream.ts';

/** A service whose pages and calls browsers reach through the market. */
export interface Door extends Target {
  name: 'data' | 'release';
  /** Where a page sends whoever isn't signed in. */
  signIn: string;
  /** What whoever has no right to enter reads. */
  forbidden: () => Answer;
  /** What a refused call says. */
  noRight: string;
}

export function dataDoor({ data }: Settings): Door {
  return door({
    ...data,
    name: 'data',
    label: '数据资产审批',
    settingNames: 'MARKET_DATA_BASE / MARKET_DATA_ADMIN_TOKEN',
    signIn: '/data/admin/login?redirect=%2Fdata%2Fadmin%2F',
    forbidden: dataForbidden,
  });
}

export function releaseDoor({ release }: Settings): Door {
  return door({
    ...release,
    name: 'release',
    label: '发布台',
    settingNames: 'MARKET_RELEASE_BASE / MARKET_RELEASE_TOKEN',
    signIn: '/market/user/?redirect=%2Frelease%2Fconsole%2F',
    forbidden: releaseForbidden,
  });
}

type Described = Pick<Door, 'base' | 'token' | 'name' | 'signIn' | 'forbidden'> & {
  label: string;
  settingNames: string;
};

function door({ label, settingNames, ...known }: Described): Door {
  const { name } = known;
  const [firstSetting] = settingNames.split(' ');
  return {
    ...known,
    logLine: label,
    noRight: `没有${label}权限，请联系管理员分配`,
    notConfigured: () => new Refusal(`${name}_not_configured`, `应用市场未配置 ${settingNames}，无法代理${label}`),
    unreachable: () => new Refusal(`${name}_unreachable`, `${label}服务不可达（检查 ${firstSetting}）`),
  };
}
