import path from 'node:path';
import { readJson, replaceFile } from '#common/files';
import { isRecord } from '#common/text';
import { doorsOf, type ModelDoor, type ModelDoors } from '#contracts/model-endpoints';

export interface KeptDoors extends ModelDoors {
  /** The one in use has opened: later turns begin with it. */
  keep(): void;
}

interface Kept {
  address: string;
  door: ModelDoor;
}

/** The doors of the endpoint at an address, of which `home` keeps the one that opens. */
export function keptDoors(home: string, address: string): KeptDoors {
  const file = path.join(home, 'model-door.json');
  const found = readJson<Partial<Kept>>(file, {}, isRecord);
  const doors = doorsOf(address, found.address === address && found.door?.url ? found.door : undefined);
  let kept = doors.door; // without anything kept, a turn begins with this one as well
  return {
    get door() {
      return doors.door;
    },
    goOn: doors.goOn,
    keep() {
      if (doors.door === kept) return;
      kept = doors.door;
      const record: Kept = { address, door: kept };
      replaceFile(file, JSON.stringify(record), { private: true, flush: false });
    },
  };
}
