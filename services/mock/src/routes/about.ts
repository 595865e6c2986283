import { route } from '#server';
import { aboutInfo } from '../diagnostics/about.ts';
import { featureForm } from '../http.ts';

export const routes = [route('GET', '/about', { envelope: featureForm, public: true }, () => aboutInfo())];
