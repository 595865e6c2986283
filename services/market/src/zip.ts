export { openZip, readJsonEntry } from '#artifact';
