/*
 * Serves one public route, which answers with what aboutInfo finds, in feature form.
 */
import * as calls from '#contracts/diagnostics';
import { serve } from '#server';
import { aboutInfo } from '../diagnostics/about.ts';
import { featureForm } from '../http.ts';

export const routes = [serve(calls.aboutInfo, { envelope: featureForm, public: true }, () => aboutInfo())];
