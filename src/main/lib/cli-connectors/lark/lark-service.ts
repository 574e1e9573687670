import { stripVTControlCharacters } from 'node:util';
import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { deleteSetting, getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { CliRun } from '../road/run-cli.ts';
import type { RunTool, ToolService } from '../service-tools/tool-service.ts';
import type { SignInStep } from '../service-tools/sign-in.ts';
import { describeToolFailure, readLastObject } from '../service-tools/tool-output.ts';
import { assertLarkIdentityCommand } from './lark-command.ts';
import {
  isSignInRefusedByNetwork,
  joinScopes,
  type LarkStatus,
  readLarkDryRun,
  readLarkStatus,
  readMissingScopes,
} from './lark-output.ts';

const stepTimeoutMs = 10 * 60_000;
const statusTimeoutMs = 15_000;
const logoutTimeoutMs = 30_000;
const dryRunTimeoutMs = 30_000;
const maxSearchedLength = 16 * 1024;

/** The account that the identity has signed in with here. Without it, what the tool still remembers does not count. */
const accountSetting = defineSetting({
  key: 'commandLineTool:lark:account',
  schema: z.string().nullable(),
  default: null,
  scope: 'identity',
});

/** Drives Lark's own tool, which works with an application of the user's and their account. */
export const larkService: ToolService = {
  variablePrefix: 'LARKSUITE_CLI_',
  getVariables: (directory) => ({ LARKSUITE_CLI_CONFIG_DIR: directory }),

  async readAccount(run) {
    const bound = getSetting(accountSetting);
    if (bound === null) return undefined;
    const { fingerprint, name } = await readStatus(run);
    return fingerprint === bound ? { name } : undefined;
  },

  async signIn(run, present) {
    if (!(await readStatus(run)).isConfigured) {
      await letUserOpen(run, ['config', 'init', '--new'], present);
    }
    await letUserOpen(run, ['auth', 'login', '--recommend'], present);
    const { fingerprint } = await readStatus(run);
    if (fingerprint === undefined) throw new Error(t('cliTools.lark.notAuthorized'));
    setSetting(accountSetting, fingerprint);
  },

  /** The tool keeps its own token, which nothing here uses without the account. */
  async signOut() {
    deleteSetting(accountSetting);
  },

  /** The system's keychain holds the token, under a name that only the tool knows. */
  async forgetAccount(run) {
    const { exitCode } = await run(['auth', 'logout'], { timeoutMs: logoutTimeoutMs });
    // The tool also fails if nobody is signed in.
    if (exitCode === 0 || (await readStatus(run)).fingerprint === undefined) return;
    throw new Error(t('cliTools.lark.notSignedOut'));
  },

  async execute(run, { args }, startSignIn) {
    assertLarkIdentityCommand(args);
    const bound = getSetting(accountSetting);
    if (bound === null) throw new Error(t('cliTools.signInInSettings'));
    const result = await run(args);
    if (result.exitCode === 0) return result;
    const refused = readMissingScopes(readLastObject(result.stderr.toString()));
    if (!refused) return result;
    const scopes = joinScopes([refused, await tryForScopes(run, args)])!;
    const step = await startSignIn(async (runSignIn, present) => {
      await letUserOpen(runSignIn, ['auth', 'login', '--scope', scopes], present);
      if ((await readStatus(runSignIn)).fingerprint === bound) return;
      // Nothing may run with an account that the user has not chosen for this identity.
      deleteSetting(accountSetting);
      throw new Error(t('cliTools.lark.otherAccount'));
    });
    if (!step?.url) return result;
    // The agent passes this on to the user.
    const request = `\nAsk the user to allow this in Lark at ${step.url} and run the command again afterwards.\n`;
    return { ...result, stderr: Buffer.concat([result.stderr, Buffer.from(request)]) };
  },
};

/**
 * Returns what a refused command lacks besides. The refusal names only the permission of its first request, and the user
 * should be asked once.
 */
async function tryForScopes(run: RunTool, args: readonly string[]): Promise<string | undefined> {
  // The last such option counts, and could make the trial real.
  if (args.some((arg) => /^--dry-run\b/.test(arg))) return undefined;
  // In any other place, the option before it could take the flag as its value.
  const { exitCode, stdout, stderr } = await run(['--dry-run=true', ...args], {
    timeoutMs: dryRunTimeoutMs,
  });
  return readMissingScopes(readLarkDryRun((exitCode === 0 ? stdout : stderr).toString()));
}

async function readStatus(run: RunTool): Promise<LarkStatus> {
  const { stdout, error } = await run(['auth', 'status'], { timeoutMs: statusTimeoutMs });
  if (error) throw new Error(t('cliTools.noAnswer'));
  return readLarkStatus(stdout.toString());
}

/** Runs a command that prints an address and ends once the user has finished there. */
async function letUserOpen(
  run: RunTool,
  args: readonly string[],
  present: (step: SignInStep) => void,
): Promise<void> {
  let output = '';
  let isPresented = false;
  const result = await run(args, {
    timeoutMs: stepTimeoutMs,
    onOutput(chunk) {
      if (isPresented) return;
      output = (output + chunk.toString()).slice(-maxSearchedLength);
      // The address is whole once something else follows it.
      const text = stripVTControlCharacters(output);
      const [, url, end] = /(https:\/\/[^\s"'<>]+)([^]?)/.exec(text) ?? [];
      if (!url || !end) return;
      isPresented = true;
      present({ url, expiresAt: Date.now() + stepTimeoutMs });
    },
  });
  if (result.exitCode !== 0) throw new Error(explainFailure(result));
}

function explainFailure({ stdout, stderr, error }: CliRun): string {
  if (error === 'CLI_TIMEOUT') return t('cliTools.signInExpired');
  const output = stderr.toString();
  if (isSignInRefusedByNetwork(output)) return t('cliTools.lark.refusedByNetwork');
  return describeToolFailure(output || stdout.toString());
}
