/*
 * Gives tests a TLS server whose certificate comes from an authority made on the spot.
 * `makeCertificates` writes the files, and `speakTls` uses two of them to put TLS in front of a
 * plain local server; a client has to be given the authority to accept it.
 */
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import net from 'node:net';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { createServer } from 'node:tls';

export interface Certificates {
  /** The house's own authority, which nobody knows from home. */
  authority: string;
  certificate: string;
  key: string;
}

/** Makes files with an authority and a certificate that it gave to the names. Needs `openssl`. */
export function makeCertificates(folder: string, names: string[]): Certificates {
  const file = (name: string) => path.join(folder, name);
  const make = (name: string, ...more: string[]) => {
    // `-nodes` leaves the key without a passphrase, so the server can load it unattended.
    const key = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-nodes', '-keyout', file(`${name}.key`)];
    execFileSync('openssl', ['req', '-x509', ...key, '-out', file(`${name}.pem`), '-subj', `/CN=${name}`, ...more], {
      stdio: 'ignore',
    });
  };
  // The authority signs itself and must come first, because the second call reads its files.
  make('authority');
  // Clients check host names against this list: `a.test` and `b.test` become
  // `DNS:a.test,DNS:b.test`.
  const given = names.map((name) => `DNS:${name}`).join(',');
  make('service', '-CA', file('authority.pem'), '-CAkey', file('authority.key'), '-addext', `subjectAltName=${given}`);
  return { authority: file('authority.pem'), certificate: file('service.pem'), key: file('service.key') };
}

/** Speaks TLS for a plain server, and gives the port. */
export async function speakTls(t: TestContext, url: string, { certificate, key }: Certificates): Promise<number> {
  const server = createServer({ cert: fs.readFileSync(certificate), key: fs.readFileSync(key) }, (visitor) => {
    // Only the port of `url` counts.
    const plain = net.connect(Number(new URL(url).port), '127.0.0.1');
    for (const [one, other] of [
      [visitor, plain],
      [plain, visitor],
    ] as const) {
      one.pipe(other);
      // `pipe` passes on neither errors nor an early close, so each side takes the other down.
      one.on('error', () => other.destroy()).on('close', () => other.destroy());
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  return (server.address() as net.AddressInfo).port;
}
