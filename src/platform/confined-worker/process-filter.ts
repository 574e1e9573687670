const [load, ifEqual, ifBits, respond] = [0x20, 0x15, 0x45, 0x06];
const allow = 0x7fff0000;
const kill = 0x80000000;
const operationNotPermitted = 0x00050001;
const notImplemented = 0x00050026;
const clone3 = 435;
const cloneThread = 0x10000;

interface SystemCalls {
  audit: number;
  clone: number;
  /** fork, vfork and ptrace, as far as the architecture has them. */
  refused: number[];
}

const systemCalls: Partial<Record<string, SystemCalls>> = {
  x64: { audit: 0xc000003e, clone: 56, refused: [57, 58, 101] },
  arm64: { audit: 0xc00000b7, clone: 220, refused: [117] },
};

/** Returns a seccomp program that forbids new processes and still allows threads, which Node needs. */
export function createProcessFilter(arch: string = process.arch): Buffer {
  const calls = systemCalls[arch];
  if (!calls) throw new Error(`No process filter for ${arch}`);
  const program: { code: number; value: number; yes: number; no: number }[] = [];
  // `yes` and `no` are the numbers of instructions to skip.
  const add = (code: number, value: number, yes = 0, no = 0) =>
    void program.push({ code, value, yes, no });
  add(load, 4);
  add(ifEqual, calls.audit, 1, 0);
  add(respond, kill);
  add(load, 0);
  if (arch === 'x64') {
    // The numbers of the x32 calls would slip past the comparisons.
    add(ifBits, 0x40000000, 0, 1);
    add(respond, kill);
  }
  for (const number of calls.refused) {
    add(ifEqual, number, 0, 1);
    add(respond, operationNotPermitted);
  }
  // A filter cannot read the flags of clone3. Without that call, the C library uses clone.
  add(ifEqual, clone3, 0, 1);
  add(respond, notImplemented);
  add(ifEqual, calls.clone, 0, 3);
  add(load, 16);
  add(ifBits, cloneThread, 1, 0);
  add(respond, operationNotPermitted);
  add(respond, allow);
  const bytes = Buffer.alloc(program.length * 8);
  for (const [index, { code, value, yes, no }] of program.entries()) {
    bytes.writeUInt16LE(code, index * 8);
    bytes.writeUInt8(yes, index * 8 + 2);
    bytes.writeUInt8(no, index * 8 + 3);
    bytes.writeUInt32LE(value, index * 8 + 4);
  }
  return bytes;
}
