/**
 * What a connector gets of this process's variables beside those that it is given by name: enough to run and to reach
 * its system, and none of the operator's tokens. What is meant for it alone, its login above all, has a name that begins
 * with its id: `CONNECTOR_BAS_REST_PASSWORD` is for `bas-rest`.
 */
const ORDINARY = [
  'PATH',
  'HOME',
  'LANG',
  'LC_ALL',
  'TZ',
  'TMPDIR',
  'TEMP',
  'TMP',
  'SystemRoot',
  'USERPROFILE',
  'NODE_EXTRA_CA_CERTS',
  'NODE_USE_SYSTEM_CA',
  'SSL_CERT_FILE',
  'SSL_CERT_DIR',
];

export function hostEnvironment(names: string[], id: string): NodeJS.ProcessEnv {
  const own = `CONNECTOR_${id.toUpperCase().replaceAll('-', '_')}_`;
  const itsOwn = Object.keys(process.env).filter((name) => name.startsWith(own));
  const given = [...ORDINARY, ...names, ...itsOwn].filter((name) => process.env[name] !== undefined);
  return Object.fromEntries(given.map((name) => [name, process.env[name]]));
}
