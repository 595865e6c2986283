import { route } from '#server';
import { listSkills, readSkill } from '../settings/skills.ts';

export const routes = [
  route('GET', '/skills', {}, () => ({ skills: listSkills() })),
  route('GET', '/skills/:id', {}, ({ params }) => {
    const id = params.id!;
    const text = readSkill(id);
    return text === null ? { id, text, error: 'skill_not_found' } : { id, text };
  }),
];
