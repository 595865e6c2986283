import type { RouteSpec } from '#server';
import { listSkills, readSkill } from '../settings/skills.ts';

export const routes: RouteSpec[] = [
  { method: 'GET', path: '/skills', handle: () => ({ skills: listSkills() }) },
  {
    method: 'GET',
    path: '/skills/:id',
    handle({ params }) {
      const { id } = params;
      const text = readSkill(id!);
      return text === null ? { id, text, error: 'skill_not_found' } : { id, text };
    },
  },
];
