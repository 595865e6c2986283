import { type ActionDialogOptions, actionDialog as dialog } from '#kit';
import { t } from './looks/prefs.ts';

/** The kit's dialog with its own button in the user's language. */
export function actionDialog(options: ActionDialogOptions): void {
  dialog({ cancel: t('取消'), ...options });
}
