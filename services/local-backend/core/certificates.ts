import { createPrivateKey, X509Certificate } from 'node:crypto';
import path from 'node:path';
import type * as X509 from '@peculiar/x509';
import { readJsonFile, writePrivateFile } from './private-file.ts';

/** The TLS material of the back end, in PEM format. */
export interface Certificates {
  authority: string;
  certificate: string;
  key: string;
  /** The certificate and key with which the application authenticates to the services. */
  clientIdentity: string;
}

const day = 24 * 60 * 60 * 1000;

/**
 * Returns the stored certificates. Creates new ones if they are missing or damaged, lack a host, are not valid yet or
 * expire soon.
 */
export async function loadCertificates(folder: string, hosts: string[]): Promise<Certificates> {
  const file = path.join(folder, 'certificates.json');
  const kept = readJsonFile(file) as Certificates | undefined;
  if (kept && isUsable(kept, hosts)) return kept;
  const made = await makeCertificates(hosts);
  writePrivateFile(file, JSON.stringify(made));
  return made;
}

function isUsable(kept: Certificates, hosts: string[]): boolean {
  try {
    const parsed = new X509Certificate(kept.certificate);
    // The clock may have been wrong when the certificate was made.
    const hasBegun = Date.parse(parsed.validFrom) <= Date.now();
    const lasts = Date.parse(parsed.validTo) > Date.now() + 30 * day;
    const isForHosts = hosts.every((host) => parsed.checkHost(host) !== undefined);
    const client = new X509Certificate(kept.clientIdentity);
    const isIntact =
      parsed.verify(new X509Certificate(kept.authority).publicKey) &&
      parsed.checkPrivateKey(createPrivateKey(kept.key)) &&
      client.checkPrivateKey(createPrivateKey(kept.clientIdentity));
    return hasBegun && lasts && isForHosts && isIntact;
  } catch {
    // The file is damaged, or comes from an earlier version, which had no client certificate.
    return false;
  }
}

/**
 * Creates an authority and signs the server and client certificates. Its private key is discarded, so it can
 * sign nothing else.
 */
async function makeCertificates(hosts: string[]): Promise<Certificates> {
  const x509 = await importX509();
  const signingAlgorithm = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' };
  const makeKeys = () => crypto.subtle.generateKey(signingAlgorithm, true, ['sign', 'verify']);
  const authorityKeys = await makeKeys();
  const validity = {
    notBefore: new Date(Date.now() - day),
    notAfter: new Date(Date.now() + 800 * day),
  };
  const authority = await x509.X509CertificateGenerator.createSelfSigned({
    ...validity,
    name: 'CN=NuvikWork local services on this computer',
    signingAlgorithm,
    keys: authorityKeys,
    extensions: [
      new x509.BasicConstraintsExtension(true, 0, true),
      new x509.KeyUsagesExtension(x509.KeyUsageFlags.keyCertSign, true),
    ],
  });
  const issue = async (hostNames: string[]) => {
    const keys = await makeKeys();
    const certificate = await x509.X509CertificateGenerator.create({
      ...validity,
      subject: `CN=${hostNames[0]}`,
      issuer: authority.subject,
      signingAlgorithm,
      signingKey: authorityKeys.privateKey,
      publicKey: keys.publicKey,
      extensions: [
        new x509.BasicConstraintsExtension(false, undefined, true),
        new x509.SubjectAlternativeNameExtension(
          hostNames.map((value) => ({ type: 'dns' as const, value })),
        ),
      ],
    });
    const key = await crypto.subtle.exportKey('pkcs8', keys.privateKey);
    return {
      certificate: certificate.toString('pem'),
      key: x509.PemConverter.encode(key, 'PRIVATE KEY'),
    };
  };
  const client = await issue(['application.invalid']);
  return {
    authority: authority.toString('pem'),
    ...(await issue(hosts)),
    clientIdentity: `${client.certificate}\n${client.key}`,
  };
}

/** Loads the library with a temporary polyfill for decorator metadata, which it requires but never uses. */
async function importX509(): Promise<typeof X509> {
  const names = ['getMetadata', 'getOwnMetadata', 'defineMetadata'];
  const missing = names.filter((name) => !(name in Reflect));
  for (const name of missing) Reflect.set(Reflect, name, () => {});
  try {
    return await import('@peculiar/x509');
  } finally {
    for (const name of missing) Reflect.deleteProperty(Reflect, name);
  }
}
