import { S, sessionKey } from '../chat-state.ts';
import { migrateSkills, readSkills } from '../composer/chat-skills.ts';
import { migratePlanFlag, planEnabled, syncPlanComposer } from '../plan/chat-plan.ts';
import { applyMode, migrateMode, readMode } from './reply-mode.ts';
import { migrateSessionPlugins, readSessionPlugins, renderSessionPlugins } from './session-plugins.ts';

/** The browser keeps each choice under its name and the session's id. */
const KEPT = { mode: readMode, plan: planEnabled, skills: readSkills, plugins: readSessionPlugins };
const NAMES = Object.keys(KEPT) as (keyof typeof KEPT)[];

/** Shows what the browser keeps of a session's choices. The session's next turn goes by what is shown. */
export function showChoices(id: string, names = NAMES): void {
  for (const name of names) Object.assign(S.chosen, { [name]: KEPT[name](id) });
  applyMode(id, S.chosen.mode);
  syncPlanComposer();
  if (S.allPlugins.length) renderSessionPlugins();
}

/** The session got its name, or another one. */
export function migrateChoices(from: string, to: string): void {
  for (const migrate of [migrateMode, migratePlanFlag, migrateSkills, migrateSessionPlugins]) migrate(from, to);
}

/** Another tab may show the same session, or begin new work as this one does. */
export function followOtherTabs(): void {
  window.addEventListener('storage', ({ key, newValue }) => {
    const changed = NAMES.filter((name) => key === `davudov.${name}.${sessionKey()}`);
    if (newValue === null && !S.sessionId) return; // the other tab's session got its name and took its choices along
    if (changed.length) showChoices(S.sessionId, changed);
  });
}
