import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import * as z from 'zod';
import { toWindowsPath } from '#platform/system/shell-paths.ts';
import { vzxCliRelayCapabilities } from '#main/lib/host-tools/registry/relay-capability.ts';
import { firstText } from '#main/lib/host-tools/registry/tool-results.ts';
import type { IdentityConnectorRuntimeService } from './identity-connector-runtime.ts';
import { forbidden, isAllowedBrowserRequest, writeRefusal } from './request-checks.ts';
import { capabilityHeader, type McpRuntimeCapabilities } from './runtime-capabilities.ts';

interface Deps {
  sessions: Pick<McpRuntimeCapabilities, 'findBySubChat'>;
  tools: Pick<IdentityConnectorRuntimeService, 'callTool'>;
}

const maxRequestBytes = 64 * 1024 * 1024;
/** Shells use this exit code for a command that was found but could not be run. */
const refusedExitCode = 126;
const denied = 'MCP_CAPABILITY_DENIED';
const runSchema = z.object({ exitCode: z.number(), stdout: z.base64(), stderr: z.base64() });

type Run = z.output<typeof runSchema>;

/**
 * Answers the shim of a command-line tool. A request carries the token of the shell command that is running, the words
 * of the call, and what was piped to it. The answer is the tool's output as bytes, with its exit code in a header.
 */
export async function serveCli(
  { sessions, tools }: Deps,
  incoming: IncomingMessage,
  outgoing: ServerResponse,
): Promise<void> {
  const relay = vzxCliRelayCapabilities.get(String(incoming.headers[capabilityHeader]));
  const isAdmitted =
    incoming.method === 'POST' && isAllowedBrowserRequest(incoming, 'reject-browser-metadata');
  if (!relay || !isAdmitted) return writeRefusal(outgoing, forbidden);
  if (!(Number(incoming.headers['content-length']) <= maxRequestBytes)) {
    incoming.resume();
    return answer(outgoing, refuse('The input is too large for this command.'));
  }
  const stopped = new AbortController();
  // The shim disconnects when the agent's command is stopped.
  outgoing.once('close', () => stopped.abort());
  const body = await buffer(incoming);
  const inputLength = Number(incoming.headers['x-input-length'] ?? 0);
  const words = body.subarray(0, body.length - inputLength);
  const [shellDirectory = '', ...argv] = words.toString().split('\0').slice(0, -1);
  const workingDirectory =
    process.platform === 'win32' ? toWindowsPath(shellDirectory) : shellDirectory;
  const session = sessions.findBySubChat(relay.sessionId);
  const name = relay.routes.get(argv[0] ?? '')?.toolName;
  if (!session || !name) return answer(outgoing, refuse(denied));
  const input = inputLength > 0 ? body.subarray(body.length - inputLength) : undefined;
  const result = await tools.callTool(session, {
    name,
    input: { argv },
    callId: relay.executionId,
    origin: {},
    signal: stopped.signal,
    headers: new Map(),
    isRelayCall: true,
    vzxCliRelay: { ...relay, workingDirectory, input },
    reportProgress: () => {},
  });
  const run = runSchema.safeParse(result.structuredContent).data;
  answer(outgoing, run ?? refuse(firstText(result)));
}

function refuse(reason: string): Run {
  const text =
    reason === denied
      ? `This tool works only while the agent answers in the task that has started the command (${denied}).`
      : reason;
  const stderr = Buffer.from(`${text}\n`).toString('base64');
  return { exitCode: refusedExitCode, stdout: '', stderr };
}

function answer(outgoing: ServerResponse, run: Run): void {
  const stderr = Buffer.from(run.stderr, 'base64');
  outgoing.writeHead(200, { 'x-exit-code': run.exitCode, 'x-error-length': stderr.length });
  outgoing.write(stderr);
  outgoing.end(Buffer.from(run.stdout, 'base64'));
}
