/*
 * Hands out addresses for camera media and takes commands to move a camera. An address carries a
 * signed ticket with the camera's id and its end, and `cameraOfTicket` gets the id back from the
 * ticket alone. A move only notes its time of acceptance in `world.cameraCommands`; `movementOf`
 * derives the status from the time that has passed, so nothing has to finish a command.
 */
import { newId, numberOf, Refusal, textOf } from '#common';
import { signedValues, subjectFirst } from '#identity';
import { type Args, known, required } from './northbound.ts';
import { cameras } from './seed.ts';
import { audit, type World } from './world.ts';

const ADDRESS_LIFETIME_MS = 10 * 60_000;
const COMMANDS = ['up', 'down', 'left', 'right', 'zoom_in', 'zoom_out', 'stop'];
/** How long a camera takes to move. */
const MOVING_MS = 1000;

export const MEDIA = ['index.m3u8', 'live.mjpeg', 'snapshot.jpg'] as const;

/** Players send no credentials, so an address itself says who may look at which camera, and until when. */
const tickets = signedValues({ key: newId('', 32), form: subjectFirst });

export function cameraNamed(args: Args) {
  const cameraId = required(args, 'cameraId');
  return known(
    cameras.find((camera) => camera.cameraId === cameraId),
    'camera',
    cameraId,
  );
}

/** The address of one of a camera's `MEDIA`, and when it ends. */
export function mediaAddress(cameraId: string, media: string, origin: string) {
  // `cameraId` is signed as given and not looked up here; `cameraNamed` is what refuses an unknown
  // one.
  if (!MEDIA.some((name) => name === media)) throw new Refusal('invalid_argument', `unknown_kind: ${media}`);
  const expiresAt = Date.now() + ADDRESS_LIFETIME_MS;
  const ticket = tickets.issue({ subject: cameraId, expiresAt });
  return { url: `${origin}/stream/media/${ticket}/${media}`, expiresAt };
}

/** The camera that an address stands for. */
export function cameraOfTicket(ticket: string): string {
  const claims = tickets.read(ticket);
  if (!claims) throw new Refusal('camera_not_allowed');
  return claims.subject;
}

export function moveCamera(world: World, args: Args) {
  const { cameraId } = cameraNamed(args);
  const command = required(args, 'command');
  if (!COMMANDS.includes(command)) throw new Refusal('invalid_argument', `unknown_command: ${command}`);
  const commandId = newId('PTZ-');
  world.cameraCommands.set(commandId, Date.now());
  audit(world, { operator: textOf(args.operator), action: `ptz.${command}`, target: cameraId });
  return { accepted: true, commandId, status: 'accepted' };
}

export function movementOf(world: World, args: Args) {
  const commandId = required(args, 'commandId');
  const acceptedAt = known(world.cameraCommands.get(commandId), 'command', commandId);
  // After 999 ms a command is still executing, after 1000 ms it is done. Commands are timed apart
  // from each other, so `stop` doesn't end an earlier one.
  return { commandId, status: Date.now() - acceptedAt < MOVING_MS ? 'executing' : 'done' };
}

export function requireSpan(args: Args): void {
  // The negated `<` also refuses NaN, which `>=` would let through. Equal times are refused, too.
  if (!(numberOf(args.startTime) < numberOf(args.endTime))) throw new Refusal('invalid_argument', 'invalid_time_span');
}
