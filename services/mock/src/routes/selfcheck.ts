import { route } from '#server';
import { selfCheck } from '../diagnostics/self-check.ts';
import { featureForm } from '../http.ts';

export const routes = [
  route('GET', '/selfcheck', { envelope: featureForm, public: true }, ({ req }) =>
    selfCheck(req.socket.localPort ?? 18080),
  ),
];
