import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdir } from 'node:fs/promises';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { json } from 'node:stream/consumers';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import { cannotRunExitCode } from '../../shell/shell-execution.ts';

const clientScript = `import http.client, json, os, sys
connection = http.client.HTTPConnection("127.0.0.1", int(os.environ["NK_OHOS_TOOLS_PORT"]))
call = {"tool": sys.argv[1], "argv": sys.argv[2:], "cwd": os.getcwd()}
connection.request("POST", "/", json.dumps(call), {"Authorization": os.environ["NK_OHOS_TOOLS_TOKEN"]})
result = json.load(connection.getresponse())
sys.stdout.write(result["stdout"])
sys.stderr.write(result["stderr"])
sys.exit(1 if result["exitCode"] is None else result["exitCode"])
`;

const bootstrapScript = `[ -z "$NK_OHOS_TOOLS_ORIGINAL_BASH_ENV" ] || . "$NK_OHOS_TOOLS_ORIGINAL_BASH_ENV"
ohos_shell() { python3 -I "$NK_OHOS_TOOLS_CLIENT" ohos_shell "$@"; }
`;

const callSchema = z.object({
  tool: z.string(),
  argv: z.array(z.string()).min(1),
  cwd: z.string(),
});

interface ToolResult {
  exitCode: number | null;
  stdout: string;
  stderr: string;
}

type Handler<Input> = (call: Input & { cwd: string; signal: AbortSignal }) => Promise<ToolResult>;

interface Handlers {
  /** Serves `ohos_shell -c COMMAND`. */
  executeOhosShell: Handler<{ command: string }>;
  /** Serves `ohos_shell PROGRAM ARGUMENT...`. */
  executeOhosCommand: Handler<{ argv: string[] }>;
}

/** Writes the bridge's scripts and starts it. A bash with `bridge.variables` has the function `ohos_shell`. */
export async function initialize(dataDirectory: string, handlers: Handlers, originalBashEnv = '') {
  const hash = sha256Hex(clientScript + bootstrapScript).slice(0, 16);
  const directory = path.join(dataDirectory, 'tmp', 'ohos-tool-bridge', String(process.pid), hash);
  const client = path.join(directory, 'client.py');
  const bootstrap = path.join(directory, 'bootstrap.sh');
  await mkdir(directory, { recursive: true });
  await Promise.all([
    writeFileAtomic(client, clientScript),
    writeFileAtomic(bootstrap, bootstrapScript),
  ]);
  const { port, token, close } = await createOhosToolBridge(
    new Map([['ohos_shell', handlers.executeOhosShell]]),
    new Map([['ohos_shell', handlers.executeOhosCommand]]),
  );
  const variables = {
    BASH_ENV: bootstrap,
    NK_OHOS_TOOLS_PROTOCOL_VERSION: '1',
    NK_OHOS_TOOLS_ORIGINAL_BASH_ENV: originalBashEnv,
    NK_OHOS_TOOLS_CLIENT: client,
    NK_OHOS_TOOLS_PORT: String(port),
    NK_OHOS_TOOLS_TOKEN: token,
  };
  return { bridge: { variables, close }, client, bootstrap };
}

async function createOhosToolBridge(
  shellHandlers: Map<string, Handlers['executeOhosShell']>,
  commandHandlers: Map<string, Handlers['executeOhosCommand']>,
) {
  const token = randomUUID();
  const answer = async (request: IncomingMessage, signal: AbortSignal): Promise<ToolResult> => {
    if (request.headers.authorization !== token) throw new Error('Unauthorized');
    const { tool, argv, cwd } = callSchema.parse(await json(request));
    const result = await (argv[0] === '-c'
      ? shellHandlers.get(tool)?.({ command: argv[1] ?? '', cwd, signal })
      : commandHandlers.get(tool)?.({ argv, cwd, signal }));
    if (!result) throw new Error(`Unknown tool: ${tool}`);
    return result;
  };
  const server = createServer((request, response) => {
    const call = new AbortController();
    response.once('close', () => call.abort());
    void answer(request, call.signal)
      .catch((error: unknown) => ({
        exitCode: cannotRunExitCode,
        stdout: '',
        stderr: errorMessage(error),
      }))
      .then((result) => response.end(JSON.stringify(result)));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const close = (): void => server.close().closeAllConnections();
  return { port: (server.address() as AddressInfo).port, token, close };
}
