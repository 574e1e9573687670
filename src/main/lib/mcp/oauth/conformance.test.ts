import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import { startServer } from '#test/http-servers.ts';
import { requireTestProgram } from '#test/programs.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { browse } from '../test/browser.ts';
import { startTestRuntime, type TestRuntime } from '../test/runtime.ts';

interface Scenario {
  address: string;
  scenario: string;
  /** The JSON text of a client that the server already knows. */
  context?: string;
}

const helpers = path.resolve(import.meta.dirname, '../test');

// The suite starts many processes at once.
const timeout = 120_000;

test(
  'connectors pass the published conformance suite for authorisation',
  { timeout },
  async (context) => {
    const suite = requireTestProgram('@modelcontextprotocol/conformance/dist/index.js', context);
    const runtime = await startTestRuntime({
      openSignInPage: async (url) => void browse(url).catch(() => {}),
    });
    const port = await startServer((request, response) => {
      text(request)
        .then((body) => useServer(runtime, JSON.parse(body) as Scenario))
        .then(() => response.end())
        .catch((error: unknown) => response.writeHead(500).end(errorMessage(error)));
    });
    const cwd = temporaryDirectory();
    // It expects a client that publishes its metadata at an address of its own.
    writeFileSync(path.join(cwd, 'expected.yml'), 'client:\n  - auth/basic-cimd\n');
    const client = path.join(helpers, 'conformance-client.mjs');
    const hook = path.join(helpers, 'glob-sync.mjs');
    const result = await runProgram(
      process.execPath,
      `--import ${hook} ${suite} client --suite auth --expected-failures expected.yml --command`
        .split(' ')
        .concat(`${process.execPath} ${client}`),
      { env: { ...process.env, CONFORMANCE_RELAY: `http://127.0.0.1:${port}/` }, cwd, timeout },
    );
    expect(result.stdout).not.toMatch(/✗ auth\/(?!basic-cimd)/);
    expect(result.exitCode).toBe(0);
    expect(result.stdout.match(/^✓ auth\//gm)?.length).toBeGreaterThan(12);
  },
);

/** Does what a user would: adds the server, signs in when asked to, and has an agent call each tool. */
async function useServer(
  { runtime, scope }: TestRuntime,
  { address, scenario, context }: Scenario,
): Promise<void> {
  const { pool, authTokens, identityConnectorConfigOwner: store } = runtime;
  const { client_id: clientId, client_secret: clientSecret } = JSON.parse(context ?? '{}');
  store.createCustom(scope!, scenario, { url: address, oauthClientId: clientId });
  if (clientSecret) {
    const registration = { accessToken: '', clientId, clientSecret };
    const save = () => authTokens.setMcpAuthTokenSync(scenario, registration);
    runWithChatIdentityScope(scope!, save);
  }
  await pool.syncIdentity(scope!);
  const signInIfNeeded = async (): Promise<void> => {
    if (pool.get(scope!, scenario)!.status === 'needs-auth') await pool.startAuth(scope!, scenario);
  };
  await signInIfNeeded();
  const { signal } = new AbortController();
  for (const { name } of pool.get(scope!, scenario)!.tools) {
    const call = () => pool.get(scope!, scenario)!.callTool(name, {}, signal);
    // The tool may need a permission that the user has not been asked for yet.
    await call().catch(async () => {
      await pool.startAuth(scope!, scenario);
      await call();
    });
  }
}
