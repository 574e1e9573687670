import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AuthModule } from './auth-module.ts';

/** Assembles a module whose two functions point at the texts "1" and "key". */
function assembleModule(): Buffer {
  const sized = (...bytes: number[]) => [bytes.length, ...bytes];
  const exported = (name: string, kind: number, index: number) => [
    ...sized(...Buffer.from(name)),
    kind,
    index,
  ];
  const returning = (offset: number) => sized(0, 0x41, offset, 0x0b);
  const sections = {
    1: [1, 0x60, 0, 1, 0x7f],
    3: [2, 0, 0],
    5: [1, 0, 1],
    7: [
      3,
      ...exported('memory', 2, 0),
      ...exported('accountId', 0, 0),
      ...exported('secretKey', 0, 1),
    ],
    10: [2, ...returning(0), ...returning(2)],
    11: [1, 0, 0x41, 0, 0x0b, ...sized(...Buffer.from('1\0key'))],
  };
  const body = Object.entries(sections).flatMap(([id, bytes]) => [Number(id), ...sized(...bytes)]);
  return Buffer.from([...Buffer.from('\0asm'), 1, 0, 0, 0, ...body]);
}

it('has no account without a module, and tries a broken one again', () => {
  const file = path.join(temporaryDirectory(), 'auth.wasm');
  const module = new AuthModule({ file, log: silentLogger });
  expect(module.readAccount()).toBeUndefined();
  writeFileSync(file, 'broken');
  expect(() => module.readAccount()).toThrow('WebAssembly');
  writeFileSync(file, assembleModule());
  expect(module.readAccount()).toBe('1:key');
});
