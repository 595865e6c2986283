/**
 * What a connector gets of this process's variables beside those that it is given by name: enough to run and to reach
 * its system, and none of the operator's tokens.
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
];

export function hostEnvironment(names: string[]): NodeJS.ProcessEnv {
  const given = [...ORDINARY, ...names].filter((name) => process.env[name] !== undefined);
  return Object.fromEntries(given.map((name) => [name, process.env[name]]));
}
