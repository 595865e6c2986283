import { withoutSlash } from '#common/text';

/** Where a model endpoint takes questions, and how. */
export interface ModelDoor {
  url: string;
  /** `messages` is how the agent speaks; `completions` is the older way, which some endpoints know alone. */
  form: 'messages' | 'completions';
  /** The key goes as `Authorization: Bearer` instead of `x-api-key`. Some endpoints refuse both at once. */
  bearer: boolean;
}

/** The doors of an endpoint, tried in their order until one opens. */
export interface ModelDoors {
  readonly door: ModelDoor;
  /** Goes on to the next door after a refusal for the key or the address. False when none is left. */
  goOn(refusedFor: string): boolean;
}

/**
 * An endpoint is known by one address, though each lays its doors and its list of models at other levels: people enter
 * the port alone, the level `/v1` or the level `/anthropic`. `known` is the door that opened the last time.
 */
export function doorsOf(address: string, known?: ModelDoor): ModelDoors {
  const { own, root, version } = levelsOf(address);
  const other = own === root ? `${root}/anthropic` : root;
  const all: ModelDoor[] = [
    { url: `${own}/v1/messages`, form: 'messages', bearer: false },
    { url: `${other}/v1/messages`, form: 'messages', bearer: false },
    { url: `${root}${version}/chat/completions`, form: 'completions', bearer: true },
  ];
  const untried = all.filter(({ url }) => url !== known?.url);
  let door = known ?? untried.shift()!;
  let bothKeys = false;
  return {
    get door() {
      return door;
    },
    goOn(refusedFor) {
      if (refusedFor === 'key' && door.form === 'messages' && !bothKeys) {
        bothKeys = true;
        door = { ...door, bearer: !door.bearer };
        return true;
      }
      const following = refusedFor === 'address' && untried.shift();
      if (following) door = { ...following, bearer: following.bearer || door.bearer };
      return Boolean(following);
    },
  };
}

/** Where an endpoint may list its models. */
export function modelLists(address: string): string[] {
  const { own, root, version } = levelsOf(address);
  const levels = [withoutSlash(address), own + version, root, root + version];
  return [...new Set(levels)].map((level) => `${level}/models`);
}

function levelsOf(address: string): { own: string; root: string; version: string } {
  const [, own, version] = /^(.*?)(\/v\d+)?$/.exec(withoutSlash(address.trim()))!;
  return { own: own!, root: own!.replace(/\/anthropic$/, ''), version: version ?? '/v1' };
}

/** What every question needs besides its body. */
export function doorHeaders({ form, bearer }: ModelDoor, key: string): Record<string, string> {
  return {
    'content-type': 'application/json',
    ...(form === 'messages' && { 'anthropic-version': '2023-06-01' }),
    ...(bearer ? { authorization: `Bearer ${key}` } : { 'x-api-key': key }),
  };
}
