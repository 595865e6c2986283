import { route } from '#server';
import { updateView } from '../diagnostics/updates.ts';
import { featureForm } from '../http.ts';

export const routes = [
  route('GET', '/update/check', { envelope: featureForm, public: true }, ({ query }) =>
    updateView(query.current, query.platform),
  ),
];
