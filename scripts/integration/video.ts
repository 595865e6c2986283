/*
 * Checks that cameras are listed and that their pictures really arrive, not just addresses for
 * them. checkVideo goes from the catalogue to the stream, then to MJPEG and snapshot, and last to
 * a refusal. Addresses come from the gateway's replies and are opened directly; where one is
 * missing, the checks on its content are left out.
 */
import { recordsIn } from '#common';
import { open } from '../lib/ask.ts';
import { type Context, NORTHBOUND } from './context.ts';

const VIDEO = `${NORTHBOUND}/video`;
const CAMERA = { cameraId: 'CAM-STA-001' };
/**
 * A JPEG file begins with these two bytes, its start-of-image marker.
 */
const JPEG = Buffer.from([0xff, 0xd8]);
/**
 * Each packet of an MPEG transport stream begins with this byte, so a proper segment has it at the
 * very front.
 */
const TS_SYNC = 0x47;
/** Less than that shows nothing. */
const LEAST_BYTES = 1000;

export async function checkVideo(context: Context): Promise<void> {
  const { ask, check } = context;
  const catalog = await ask('GET', `${VIDEO}/catalog`);
  check('摄像头目录非空', recordsIn(catalog.json?.data?.cameras).length > 0);
  await checkStream(context);
  await checkPictures(context);
  // The same camera is asked for as in checkStream; the header alone calls for the refusal.
  const refused = await ask('POST', `${VIDEO}/stream/realtime`, {
    body: CAMERA,
    headers: { 'X-Mock-Scenario': 'camera_not_allowed' },
  });
  const { status, json } = refused;
  // A refusal may come as status 403 or as an error code in a reply with another status.
  check('未授权摄像头被拒', status === 403 || json?.errorCode, `status=${status} ${JSON.stringify(json)}`);
}

async function checkStream({ ask, check }: Context): Promise<void> {
  const address = (await ask('POST', `${VIDEO}/stream/realtime`, { body: CAMERA })).json?.data?.streamUrl;
  check('取流返回 streamUrl', typeof address === 'string', String(address));
  if (!address) return;
  const { status, bytes } = await contentOf(await open(address));
  const text = bytes.toString('utf8');
  // Either sign is enough for HLS. An address with a query after .m3u8 is recognised by its
  // content, and one that ends in .m3u8 but brings something else fails the manifest check below
  // instead of passing for a picture.
  if (!address.endsWith('.m3u8') && !text.startsWith('#EXTM3U')) {
    const long = bytes.length > LEAST_BYTES;
    check('流可拉取且有内容', status === 200 && long, `status=${status} bytes=${bytes.length}`);
    check('流内容是 JPEG', isJpeg(bytes), `head=${bytes.toString('hex', 0, 4)}`);
    return;
  }
  check('HLS 清单可拉取', status === 200 && text.startsWith('#EXTM3U'), `status=${status}`);
  const lines = text.split(/\r?\n/);
  // In a manifest, lines with # are tags or comments and the rest are addresses. From #EXTM3U,
  // #EXTINF:2, and seg0.ts this picks seg0.ts.
  const segment = lines.map((line) => line.trim()).find((line) => line && !line.startsWith('#'));
  check('HLS 清单含切片', segment, lines.slice(0, 6).join(' | '));
  if (!segment) return;
  // A segment is usually named relative to its manifest: seg0.ts in /a/live.m3u8 becomes
  // /a/seg0.ts. A full address stays as it is.
  const piece = await contentOf(await open(new URL(segment, address).href));
  const { length } = piece.bytes;
  check(
    'HLS 切片可拉取且为 TS',
    piece.status === 200 && length > LEAST_BYTES && piece.bytes[0] === TS_SYNC,
    `status=${piece.status} bytes=${length} head=${piece.bytes.toString('hex', 0, 2)}`,
  );
}

/** What an image element of a page shows: a picture that goes on, and a single one. */
async function checkPictures({ ask, check }: Context): Promise<void> {
  const { json } = await ask('GET', `/stream/sign?cameraId=${CAMERA.cameraId}&kind=live.mjpeg`);
  const live = json?.data?.streamUrl ?? json?.streamUrl;
  check('签名接口返回 MJPEG 地址', typeof live === 'string', String(live));
  if (live) {
    const { status, headers, body } = await open(live);
    const type = headers.get('content-type') ?? '';
    check('MJPEG 流可用', status === 200 && type.includes('multipart'), `status=${status} ${type}`);
    await body?.cancel(); // it never ends
  }
  const image = (await ask('POST', `${VIDEO}/snapshot`, { body: CAMERA })).json?.data?.imageUrl;
  check('抓图返回 imageUrl', typeof image === 'string');
  if (!image) return;
  const { status, bytes } = await contentOf(await open(image));
  check('抓图内容是 JPEG', status === 200 && isJpeg(bytes), `status=${status} bytes=${bytes.length}`);
}

/**
 * Reads the body to its end, so it must not be given the endless MJPEG stream, which checkPictures
 * judges by its headers.
 */
async function contentOf(reply: Response): Promise<{ status: number; bytes: Buffer }> {
  return { status: reply.status, bytes: Buffer.from(await reply.arrayBuffer()) };
}

function isJpeg(bytes: Buffer): boolean {
  // With fewer than two bytes the slice is shorter and the comparison false, so an empty reply
  // needs no guard.
  return bytes.subarray(0, 2).equals(JPEG);
}
