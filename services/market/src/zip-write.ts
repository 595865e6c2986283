export { buildZip } from '#artifact';
