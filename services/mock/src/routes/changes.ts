import * as calls from '#contracts/outcomes';
import { routeGroup, serve } from '#server';
import { bareForm } from '../http.ts';
import { changeDiff, turnChanges } from '../outcomes/change-review.ts';

/** A path out of the workspace can only come from a record that somebody has altered. */
const statuses = { outside_workspace: 403, symlink_rejected: 403, not_a_file: 403 };

export const routes = routeGroup({ envelope: bareForm, statuses }, [
  serve(calls.turnChanges, {}, ({ params }) => turnChanges(params.id, params.turnId)),
  serve(calls.changeDiff, {}, ({ params }) => changeDiff(params.changeId)),
]);
