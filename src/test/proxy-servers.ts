import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { onTestFinished, type TestContext, vi } from 'vitest';
import { connectTcp } from '#main/lib/network/transport/tcp-check.ts';
import { closedPort } from './http-servers.ts';
import { requireSystemProgram, requireTestProgram } from './programs.ts';

type Context = Pick<TestContext, 'skip'>;

export interface ProxyServer {
  /** The proxy's URL with its user name and password. */
  url: string;
  /** Returns the program's log, which names each connection's destination. */
  readLog: () => string;
  stop: () => Promise<void>;
}

const user = 'me';

/** Starts proxy-chain, a published HTTP proxy, for one test. */
export async function startHttpProxy(password: string, context: Context): Promise<ProxyServer> {
  const port = await closedPort();
  const script = `
    const [library, port, user, secret] = process.argv.slice(1);
    const prepareRequestFunction = ({ username, password, hostname, port }) => {
      const isKnown = username === user && password === secret;
      if (isKnown) console.log(hostname + ':' + port);
      return { requestAuthentication: !isKnown };
    };
    new (require(library).Server)({ host: '127.0.0.1', port: Number(port), prepareRequestFunction }).listen();`;
  const library = requireTestProgram('proxy-chain', context);
  const args = ['-e', script, library, String(port), user, password];
  const server = await run(process.execPath, args, port);
  return { ...server, url: `http://${user}:${password}@127.0.0.1:${port}` };
}

/** Starts microsocks, a published SOCKS 5 proxy, for one test. */
export async function startSocksProxy(password: string, context: Context): Promise<ProxyServer> {
  const port = await closedPort();
  const args = ['-i', '127.0.0.1', '-p', String(port), '-u', user, '-P', password];
  const server = await run(requireSystemProgram('microsocks', context), args, port);
  return { ...server, url: `socks5://${user}:${password}@127.0.0.1:${port}` };
}

async function run(program: string, args: string[], port: number) {
  const child = spawn(program, args, { env: { LC_ALL: 'C.UTF-8' } });
  const closed = once(child, 'close');
  let log = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => (log += text));
  }
  const stop = async (): Promise<void> => {
    child.kill('SIGKILL');
    await closed;
  };
  onTestFinished(stop);
  await vi.waitFor(() => connectTcp('127.0.0.1', port, 1000), { timeout: 15_000 });
  return { readLog: () => log, stop };
}
