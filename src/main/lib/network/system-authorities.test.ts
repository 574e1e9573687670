import { X509Certificate } from 'node:crypto';
import { rootCertificates } from 'node:tls';
import { expect, it } from 'vitest';
import { readSystemAuthorities } from './system-authorities.ts';

const [root = '', trusted = '', untrusted = ''] = rootCertificates;
const subjects = (blocks: string[]) => blocks.map((block) => new X509Certificate(block).subject);

it('reads the root store of Windows', () => {
  const lines = [root, trusted].map(
    (pem) => `${new X509Certificate(pem).raw.toString('base64')}\r\n`,
  );
  expect(subjects(readSystemAuthorities('win32', () => lines.join('')))).toEqual(
    subjects([root, trusted]),
  );
});

it('takes from the keychains of macOS only what the system trusts', () => {
  const found = readSystemAuthorities('darwin', (_file, args, input) => {
    if (input?.includes(untrusted)) throw new Error('CSSMERR_TP_NOT_TRUSTED');
    return args.at(-1)?.includes('SystemRoot') ? root : `${untrusted}\n${trusted}\n`;
  });
  expect(subjects(found)).toEqual(subjects([root, trusted]));
});
