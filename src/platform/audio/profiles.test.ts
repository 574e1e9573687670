import { describe, expect, it, test } from 'vitest';
import { assertOpusHead, assertOpusTags, readOggPage } from './ogg-pages.ts';
import { createKxaudioOggOpusProfile, createLocalOggOpusProfile } from './ogg-profiles.ts';
import { OggOpusEncoder, RawOpusEncoder } from './opus-encoders.ts';
import { createRawOpusProfile } from './raw-profile.ts';
import { loadTestCodecs } from './test/codecs.ts';

const { opus } = await loadTestCodecs();
const invalid = 'Ogg Opus 流结构不合法';

const head = Buffer.from('OpusHead\x01\x01\x38\x01\x80\x3e\0\0\0\0\0', 'latin1');
const tags = makeTags(0);

function makeTags(comments: number, padding: number[] = []): Uint8Array {
  const count = [comments & 255, comments >> 8, 0, 0];
  const list = Array.from({ length: comments }, () => [1, 0, 0, 0, 65]).flat();
  return Uint8Array.of(...Buffer.from('OpusTags'), 1, 0, 0, 0, 65, ...count, ...list, ...padding);
}

interface PageFields {
  sequence: number;
  granule?: number | bigint;
  flags?: number;
  serial?: number;
  packets: readonly Uint8Array[];
}

function makePage({ sequence, granule = 0, flags = 0, serial = 7, packets }: PageFields) {
  const lacing = packets.flatMap(({ length }) => [
    ...Array.from({ length: Math.floor(length / 255) }, () => 255),
    length % 255,
  ]);
  const header = Buffer.alloc(27);
  header.write('OggS');
  header[5] = flags;
  header.writeBigUInt64LE(BigInt(granule), 6);
  header.writeUInt32LE(serial, 14);
  header.writeUInt32LE(sequence, 18);
  header[26] = lacing.length;
  return seal(Buffer.concat([header, Uint8Array.from(lacing), ...packets]));
}

/** Writes the checksum, which is the remainder of a division of polynomials. */
function seal(page: Buffer): Buffer {
  page.writeUInt32LE(0, 22);
  let rest = 0n;
  for (const byte of [...page, 0, 0, 0, 0]) {
    rest = (rest << 8n) | BigInt(byte);
    for (let bit = 39n; bit >= 32n; bit--) {
      if ((rest >> bit) & 1n) rest ^= 0x1_04c1_1db7n << (bit - 32n);
    }
  }
  page.writeUInt32LE(Number(rest), 22);
  return page;
}

/** Returns one packet of the encoder for each 20 ms. */
function makePackets(count: number): Uint8Array[] {
  const encoder = new RawOpusEncoder(opus);
  const packets = Array.from({ length: count }, () => {
    encoder.push(new Int16Array(320));
    return encoder.take()!.bytes;
  });
  encoder.dispose();
  return packets;
}

describe('Ogg pages', () => {
  const page = (fields: Partial<PageFields> = {}): Buffer =>
    makePage({ sequence: 3, granule: 960, packets: [head, tags], ...fields });

  it('are read as far as they go', () => {
    const large = new Uint8Array(255).fill(9);
    const bytes = page({ packets: [head, large] });
    expect(readOggPage(Buffer.concat([bytes, head]))).toMatchObject({
      length: bytes.length,
      granule: 960,
      serial: 7,
      sequence: 3,
      packets: [head, large].map((packet) => Buffer.from(packet)),
    });
  });

  it.each([
    ['are cut off', page().subarray(0, -1)],
    ['have a wrong checksum', Buffer.from(page()).fill(1, 22, 23)],
    ['continue a packet', page({ flags: 1 })],
    ['have no granule', page({ granule: 0xffff_ffff_ffff_ffffn })],
    ['have no packets', page({ packets: [] })],
    // Without its last lacing value, which is 0, the packet goes on in the next page.
    [
      'end inside a packet',
      seal(
        page({ packets: [new Uint8Array(255)] })
          .fill(1, 26, 27)
          .subarray(0, -1),
      ),
    ],
  ])('are refused if they %s', (_, bytes) => {
    expect(() => readOggPage(bytes)).toThrow(invalid);
  });

  it('describe exactly our encoding', () => {
    assertOpusHead(head);
    for (const [offset, value] of [
      [8, 2],
      [9, 2],
      [10, 0x37],
      [12, 0x81],
      [16, 1],
      [18, 1],
    ]) {
      const changed = Uint8Array.from(head);
      changed[offset!] = value!;
      expect(() => assertOpusHead(changed)).toThrow(invalid);
    }
    expect(() => assertOpusHead(Uint8Array.of(...head, 0))).toThrow(invalid);

    assertOpusTags(makeTags(256));
    assertOpusTags(makeTags(1, [0, 0]), true);
    for (const [packet, allowsPadding] of [
      [makeTags(257), false],
      [makeTags(1, [0]), false],
      [makeTags(1, [0, 1]), true],
      [makeTags(3).subarray(0, -1), true],
      [makeTags(3).subarray(0, -3), true],
      [Uint8Array.from(tags).fill(200, 8, 9), true],
    ] as const) {
      expect(() => assertOpusTags(packet, allowsPadding)).toThrow(invalid);
    }
  });
});

describe('the profile of 20 ms in Ogg', () => {
  const packets = makePackets(5);
  const headers = [
    makePage({ sequence: 0, flags: 2, packets: [head] }),
    makePage({ sequence: 1, packets: [tags] }),
  ];
  const audio = (fields: Partial<PageFields> = {}): Buffer =>
    makePage({ sequence: 2, granule: 4800, packets, ...fields });
  const second = { sequence: 3, granule: 9600 };
  const start = (): ReturnType<ReturnType<typeof createLocalOggOpusProfile>['createInspector']> =>
    createLocalOggOpusProfile(opus).createInspector();

  it('accepts what the encoder makes, to its exact end', () => {
    for (const length of [1, 216, 217, 1496, 1497, 5000]) {
      const inspector = start();
      const encoder = new OggOpusEncoder(opus, 0xffff_ffff);
      const inspectAll = (): void => {
        for (let unit = encoder.take(); unit; unit = encoder.take())
          expect(inspector.inspect(unit.bytes)).toEqual({ sampleCount: unit.sampleCount });
      };
      for (let offset = 0; offset < length; offset += 320) {
        encoder.push(new Int16Array(Math.min(320, length - offset)));
        inspectAll();
      }
      expect(() => inspector.assertComplete(length)).toThrow(invalid);
      encoder.finish();
      inspectAll();
      encoder.dispose();
      expect(() => inspector.assertComplete(length + 1)).toThrow(invalid);
      expect(() => inspector.assertComplete(length - 1)).toThrow(invalid);
      inspector.assertComplete(length);
      expect(() => inspector.inspect(audio())).toThrow(invalid);
    }
  });

  it('accepts a last page of which a single sample is valid', () => {
    const inspector = start();
    const last = audio({ flags: 4, granule: 315, packets: packets.slice(0, 1) });
    expect(inspector.inspect(Buffer.concat([...headers, last]))).toEqual({ sampleCount: 1 });
    inspector.assertComplete(1);
  });

  it.each([
    ['only headers', [], []],
    ['four packets before the end', [audio({ packets: packets.slice(1), granule: 3840 })], []],
    ['a packet of another size', [audio({ packets: [...packets.slice(1), head] })], []],
    [
      'a packet of another length in time',
      [audio({ packets: [...packets.slice(1), Uint8Array.from(packets[0]!).fill(0x18, 0, 1)] })],
      [],
    ],
    ['a trimmed page before the end', [audio({ granule: 4797 })], []],
    ['an end that trims a whole packet', [audio({ flags: 4, granule: 3840 })], []],
    ['a fraction of a sample', [audio({ flags: 4, granule: 4799 })], []],
    [
      'two pages in a later unit',
      [audio()],
      [audio(second), audio({ sequence: 4, granule: 14_400 })],
    ],
    ['a missing page', [audio()], [audio({ sequence: 4, granule: 9600 })]],
    ['another stream’s page', [audio()], [audio({ ...second, serial: 8 })]],
    ['the same granule again', [audio()], [audio({ ...second, granule: 4800 })]],
  ])('refuses %s, and all that follows', (_, firstUnit, secondUnit) => {
    const inspector = start();
    const first = Buffer.concat([...headers, ...firstUnit]);
    if (secondUnit.length > 0) inspector.inspect(first);
    const wrong = secondUnit.length > 0 ? Buffer.concat(secondUnit) : first;
    expect(() => inspector.inspect(wrong)).toThrow(invalid);
    expect(() => inspector.inspect(audio(second))).toThrow(invalid);
  });
});

describe('the profile of raw packets', () => {
  const packets = makePackets(3);
  const start = () => createRawOpusProfile(opus).createInspector();
  const wrongCount = '裸 Opus 包或本地样本计量不合法';
  const incomplete = '裸 Opus 流缺包或有效样本不完整';
  const counted = (validSamples: number) => ({ validSamples, decodedSamples: 320 });

  it('accepts a stream that ends with a shorter packet', () => {
    const inspector = start();
    for (const [i, count] of [216, 320, 100].entries())
      expect(inspector.inspect(packets[i]!, counted(count))).toEqual({ sampleCount: count });
    inspector.assertComplete(636);
    expect(() => inspector.inspect(packets[0]!, counted(1))).toThrow(wrongCount);
  });

  it.each([
    ['no accounting', packets[0]!, undefined],
    ['more samples than the first packet has', packets[0]!, counted(217)],
    ['no samples', packets[0]!, counted(0)],
    ['a packet of another size', packets[0]!.subarray(1), counted(216)],
    ['a malformed packet', new Uint8Array(40).fill(255), counted(216)],
  ])('refuses %s', (_, bytes, accounting) => {
    const inspector = start();
    expect(() => inspector.inspect(bytes, accounting)).toThrow(wrongCount);
    expect(() => inspector.assertComplete(216)).toThrow(incomplete);
  });

  it('refuses a packet after a shorter one, and a stream that lacks packets', () => {
    const sealed = start();
    sealed.inspect(packets[0]!, counted(100));
    expect(() => sealed.inspect(packets[1]!, counted(100))).toThrow(wrongCount);
    const short = start();
    short.inspect(packets[0]!, counted(216));
    expect(() => short.assertComplete(217)).toThrow(incomplete);
    expect(() => short.assertComplete(216)).toThrow(incomplete);
  });
});

describe('the profile of 60 ms', () => {
  /** A packet that repeats one of 20 ms three times. */
  const [first] = makePackets(1);
  const packet = Uint8Array.of(
    first![0]! | 3,
    3,
    ...[1, 2, 3].flatMap(() => [...first!.subarray(1)]),
  );
  const audio = (fields: Partial<PageFields> = {}): Buffer =>
    makePage({ sequence: 2, granule: 2880, packets: [packet], ...fields });
  const start = (module = opus) => {
    const inspector = createKxaudioOggOpusProfile(module).createInspector();
    const padded = makeTags(1, [0, 0, 0]);
    inspector.inspect(makePage({ sequence: 0, flags: 2, packets: [head] }));
    expect(inspector.inspect(makePage({ sequence: 1, packets: [padded] }))).toEqual({
      sampleCount: 0,
    });
    return inspector;
  };

  it('counts the samples of one packet a page', () => {
    const inspector = start();
    expect(inspector.inspect(audio())).toEqual({ sampleCount: 856 });
    const last = audio({ sequence: 3, flags: 4, granule: 2883 });
    expect(inspector.inspect(last)).toEqual({ sampleCount: 1 });
    inspector.assertComplete(857);
    expect(() => inspector.assertComplete(856)).toThrow(invalid);
    expect(() => inspector.assertComplete(857)).toThrow(invalid);
  });

  it.each([
    ['two pages', Buffer.concat([audio(), audio({ sequence: 3, granule: 5760 })]), undefined],
    ['accounting', audio(), { validSamples: 856, decodedSamples: 960 }],
    ['two packets', audio({ packets: [packet, packet] }), undefined],
    ['a packet of 20 ms', audio({ packets: [first!] }), undefined],
    ['a trimmed page before the end', audio({ granule: 2877 }), undefined],
  ])('refuses %s', (_, bytes, accounting) => {
    expect(() => start().inspect(bytes, accounting)).toThrow(invalid);
  });

  test('a module that crashed is not called again', () => {
    let calls = 0;
    const crashing = {
      ...opus,
      _codec_packet_samples60() {
        calls++;
        throw new WebAssembly.RuntimeError('unreachable');
      },
    };
    const [inspector, other] = [start(crashing), start(crashing)];
    const failure = 'KXAudioKit 60 ms 包检查执行失败';
    expect(() => inspector.inspect(audio())).toThrow(failure);
    expect(() => other.inspect(audio())).toThrow(failure);
    expect(() => createKxaudioOggOpusProfile(crashing)).toThrow(failure);
    expect(calls).toBe(1);
    const { _codec_packet_samples60: _, ...older } = opus;
    expect(() => createKxaudioOggOpusProfile(older)).toThrow(
      'WASM 制品缺少 KXAudioKit 60 ms 包检查',
    );
  });
});
