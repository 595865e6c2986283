/*
 * Lists the skills and reads one by id.
 */
import * as calls from '#contracts/settings';
import { serve } from '#server';
import { listSkills, readSkill } from '../settings/skills.ts';

export const routes = [
  serve(calls.skillList, {}, () => ({ skills: listSkills() })),
  serve(calls.skillText, {}, ({ params }) => {
    const { id } = params;
    const text = readSkill(id);
    // Only null means unknown, so a skill with empty text is still found. The miss is returned,
    // not thrown.
    return text === null ? { id, text, error: 'skill_not_found' } : { id, text };
  }),
];
