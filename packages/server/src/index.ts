export { accessLog, type LogRotation } from './access-log.ts';
export {
  BodyTooLarge,
  type JsonBody,
  type ReceivedFile,
  type ReceiveOptions,
  readBody,
  readJsonBody,
  receiveFile,
} from './bodies.ts';
export { type Answer, answer, type Envelope, type Refused, RelayedRefusal, redirect } from './envelope.ts';
export { type Content, contentType, fileContent, requestedRange, sendContent, sendFile } from './files.ts';
export { sendIcon } from './icon.ts';
export { outliveFaults, runService } from './lifetime.ts';
export { type Asker, askedHost, isForeignChange, whoAsks } from './local.ts';
export { packingFor } from './packing.ts';
export { endToEnd, forwardRequest, type ProxyOptions, proxyRequest } from './proxy.ts';
export { EVENT_STREAM_HEADERS, type EventStream, openEventStream, replyJson, SANDBOXED } from './reply.ts';
export { requestedUrl } from './requested-url.ts';
export {
  type BodyKind,
  buildRouteTable,
  type CallContext,
  isRoute,
  pathMatcher,
  type RouteContext,
  type RouteError,
  type RouteMatchContext,
  type RouteOptions,
  type RouteSpec,
  type RouteTable,
  route,
  routeGroup,
  serve,
} from './routes.ts';
export {
  createService,
  type Exchange,
  finishRawRoute,
  type Listening,
  type Service,
  type ServiceOptions,
} from './service.ts';
export { staticFolder } from './static.ts';
