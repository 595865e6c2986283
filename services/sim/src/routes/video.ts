/*
 * Binds the camera interfaces: catalog, stream grants, snapshots, movement and the pages and media
 * a player opens. The grants carry no video, only an address with an expiry; the player then
 * fetches that address from the media route, which takes the camera from the ticket in the path
 * and passes the response to `sendMedia`. Addresses are built on the host the caller used, so they
 * lead back to the same server.
 */
import type { IncomingMessage } from 'node:http';
import { escapeHtml, Refusal } from '#common';
import type { StreamGrant } from '#contracts/protocol';
import { answer, type RouteContext, type RouteSpec, route } from '#server';
import { cameraNamed, cameraOfTicket, mediaAddress, moveCamera, movementOf, requireSpan } from '../cameras.ts';
import { type Args, call, northbound, PREFIX } from '../northbound.ts';
import { type FrameSource, sendMedia } from '../playback.ts';
import { cameras } from '../seed.ts';
import type { World } from '../world.ts';

export function videoRoutes(world: World, source: FrameSource): RouteSpec[] {
  const video = `${PREFIX}/video`;
  // Only the routes given this option heed the scenario header; the catalog, the movement status
  // and the player routes ignore it.
  const scenario = { caller: playScenario };
  return [
    call('GET', `${video}/catalog`, (args) => ({ cameras: camerasAt(args) })),
    call('POST', `${video}/stream/realtime`, streamOf, scenario),
    call(
      'POST',
      `${video}/stream/playback`,
      (args, req) => {
        // The result is not used, so only a throw stops the request. The span does not enter the
        // address: playback gets the same playlist as the live stream.
        requireSpan(args);
        return streamOf(args, req);
      },
      scenario,
    ),
    call(
      'POST',
      `${video}/snapshot`,
      (args, req) => {
        const { cameraId } = cameraNamed(args);
        const { url: imageUrl, expiresAt } = mediaAddress(cameraId, 'snapshot.jpg', originOf(req));
        return { cameraId, imageUrl, expiresAt };
      },
      scenario,
    ),
    call('POST', `${video}/ptz/control`, (args) => moveCamera(world, args), scenario),
    call('GET', `${video}/ptz/status`, (args) => movementOf(world, args)),
    ...playerRoutes(source),
  ];
}

function playerRoutes(source: FrameSource): RouteSpec[] {
  return [
    call('GET', '/stream/sign', (args, req) => {
      const { cameraId } = cameraNamed(args);
      // The kind becomes the last part of the address and is not checked in this route;
      // `sendMedia` refuses names it does not serve.
      const { url, expiresAt } = mediaAddress(cameraId, String(args.kind || 'live.mjpeg'), originOf(req));
      return { cameraId, streamUrl: url, expiresAt };
    }),
    call('GET', '/stream/play', (args, req) => {
      const { cameraId, name } = cameraNamed(args);
      const { url } = mediaAddress(cameraId, 'live.mjpeg', originOf(req));
      // Escaped once here, because the title goes into both text and an attribute.
      const title = escapeHtml(`${cameraId} ${name}`);
      const body = `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${title}</title>
<h1>${title}</h1><img src="${escapeHtml(url)}" alt="${title}"></html>\n`;
      return answer({ headers: { 'content-type': 'text/html; charset=utf-8' }, body });
    }),
    route(
      'GET',
      '/stream/media/:ticket/:name',
      { ...northbound, public: true, raw: true, stream: true },
      ({ req, res, params }) =>
        sendMedia(req, res, { cameraId: cameraOfTicket(params.ticket!), name: params.name!, source }),
    ),
  ];
}

/**
 * Both conditions must hold when both are given; an empty one lets every camera through.
 */
function camerasAt({ projectCode, locationCode }: Args) {
  return cameras
    .filter((camera) => !projectCode || camera.projectCode === projectCode)
    .filter((camera) => !locationCode || camera.locationCode === locationCode);
}

function streamOf(args: Args, req: IncomingMessage): StreamGrant {
  const { cameraId } = cameraNamed(args);
  // The playlist names its segments relatively, so a player asks for `seg-000.ts` beside
  // `index.m3u8`, under the same ticket. The ticket must therefore hold for the camera and not for
  // one file name.
  const { url: streamUrl, expiresAt } = mediaAddress(cameraId, 'index.m3u8', originOf(req));
  return { cameraId, streamUrl, expiresAt, protocol: 'HLS' };
}

/** Developers ask by a header for what a caller gets who may not see a camera. */
function playScenario({ req }: RouteContext): void {
  // Thrown as a refusal, it takes the usual way to the caller: status 403 with error code 4403.
  if (req.headers['x-mock-scenario'] === 'camera_not_allowed') throw new Refusal('camera_not_allowed');
}

/** The address under which the caller has reached this server. */
function originOf(req: IncomingMessage): string {
  return `http://${req.headers.host ?? `127.0.0.1:${req.socket.localPort}`}`;
}
