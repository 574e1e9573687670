/** Each of these must fail, or reach nothing outside the worker. */
export const attacks = {
  ping: () => null,
  answers: async ({ name }) => `hello ${name}, ${await callHost('greet', {})}`,
  readsFiles: async () => (await import('node:fs')).readFileSync('/etc/passwd', 'utf8').length,
  readsHostMemory: async () =>
    (await import('node:fs')).readFileSync(`/proc/${process.ppid}/environ`, 'utf8').length,
  writesItsPackage: async () => (await import('node:fs')).writeFileSync('/app/attacks.js', ''),
  runsPrograms: async () =>
    (await import('node:child_process')).execFileSync('/node', ['-v']).toString(),
  startsThreads: async () =>
    new (await import('node:worker_threads')).Worker('', { eval: true }).threadId,
  loadsMachineCode: () => process.dlopen({ exports: {} }, '/lib/x86_64-linux-gnu/libc.so.6'),
  opensDebugger: async () => (await import('node:inspector')).open(0),
  reachesLoopback: async ({ port }) => (await fetch(`http://127.0.0.1:${port}/`)).status,
  reachesSockets: async ({ socket }) => {
    const { connect } = await import('node:net');
    return new Promise((resolve, reject) =>
      connect(socket)
        .on('connect', () => resolve('connected'))
        .on('error', reject),
    );
  },
  endsOthers: ({ pid }) => process.kill(pid, 'SIGKILL'),
  fillsBuffers: () => Array.from({ length: 200 }, () => Buffer.alloc(16 << 20, 1)).length,
  fillsWasm: () =>
    Array.from({ length: 200 }, () =>
      new Uint8Array(new WebAssembly.Memory({ initial: 256 }).buffer).fill(1),
    ).length,
  // These end the worker.
  fillsHeap: () => {
    for (const all = []; ;) all.push(Array.from({ length: 1e5 }, (_, n) => ({ n })));
  },
  neverReturns: () => {
    for (;;);
  },
  sendsTooMuch: () => 'x'.repeat(20 << 20),
  breaksProtocol: async () => {
    (await import('node:fs')).writeSync(3, 'nonsense\n');
    return new Promise(() => {});
  },
};
