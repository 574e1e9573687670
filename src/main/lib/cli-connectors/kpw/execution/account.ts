import { stripVTControlCharacters } from 'node:util';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { tambloOrigins } from '#shared/profile/origins.ts';
import type { CliRun, CliRunOptions } from '../../road/run-cli.ts';
import type { SignInStep } from '../../service-tools/sign-in.ts';
import { describeToolFailure } from '../../service-tools/tool-output.ts';
import { findKpwProgram } from '../release.ts';
import { kpwSiteStrategy } from '../site/kpw-site.ts';
import { captureKpwLocalOperation } from '../site/local-operation.ts';
import { captureInternationalKpwAuth } from './international-auth.ts';
import { parseKpwJsonOutput, readFailureType, redactSensitiveText } from './kpw-output.ts';
import { buildKpwEnv, execKpwArgs } from './run-kpw.ts';

/** Runs the tool with the data of the current identity. */
export type ExecuteKpw = (
  args: readonly string[],
  options?: Omit<CliRunOptions, 'env'>,
) => Promise<CliRun>;

export interface KpwAuthStatus {
  authenticated: boolean;
  /** True if nobody knows, because the tool does not answer or the account changes. */
  unknown?: boolean;
  userName?: string;
  orgName?: string;
}

interface KpwUserProfile {
  orgUserName?: string;
  userId?: string;
  orgName?: string;
  deptName?: string;
}

interface OperationResult {
  success: boolean;
  message: string;
}

interface LoginOptions {
  signal?: AbortSignal;
  isAllowed?: () => boolean;
  /** Shows the user the page to open. */
  present: (step: SignInStep) => void;
}

const statusTimeoutMs = 15_000;
const loginTimeoutMs = 10 * 60_000;
const KPW_LOGOUT_TIMEOUT_MS = 15_000;

const TAMBLO_AUTH_ORIGIN = tambloOrigins.login;
const TAMBLO_AUTH_PATHNAME = '/oauth2/auth';
const KPW_AUTH_ORG_TYPE_KEY = 'org_type';
const KPW_AUTH_ORG_TYPE_ALL_WITH_PERSONAL = 'all_with_personal';

const log = createCategoryLogger('CliConnectors');

/** The one sign-in that waits for the user. */
let pendingLogin: { abort: (reason: unknown) => void } | undefined;

const executeKpw: ExecuteKpw = async (args, options) => {
  const operation = captureKpwLocalOperation();
  const run = await execKpwArgs(args, { ...options, env: await buildKpwEnv(operation) });
  await operation.waitUntilCurrent(options?.signal);
  return run;
};

/** Never rejects. */
export async function getKpwAuthStatus(
  signal?: AbortSignal,
  execute = executeKpw,
): Promise<KpwAuthStatus> {
  try {
    return await kpwSiteStrategy.resolve().dispatch(
      () => readToolStatus(execute, signal),
      () => captureInternationalKpwAuth().status(),
    );
  } catch (error) {
    log.warn('Failed to read the KPW account', { error: redactSensitiveText(errorMessage(error)) });
    return { authenticated: false, unknown: true };
  }
}

/** Signs the user in, who has to open the presented page. Never rejects. */
export async function startKpwLogin(
  { signal, isAllowed = () => true, present }: LoginOptions,
  execute = executeKpw,
): Promise<OperationResult> {
  cancelPendingKpwAuthFlow('replaced');
  const flow = linkedAbort(signal);
  pendingLogin = flow;
  try {
    const operation = captureKpwLocalOperation();
    if (execute === executeKpw && !(await findKpwProgram())) throw new Error(t('kpw.notInstalled'));
    const isCurrent = (): boolean => {
      operation.assertCurrent();
      return isAllowed();
    };
    if (flow.signal.aborted || !isCurrent()) throw new Error(t('kpw.accountChanged'));
    await kpwSiteStrategy.resolve().dispatch(
      () => loginWithTool(execute, present, flow.signal),
      () => captureInternationalKpwAuth(isCurrent).signIn(present, flow.signal),
    );
    if (!isCurrent()) throw new Error(t('kpw.accountChanged'));
    return { success: true, message: t('kpw.signedIn') };
  } catch (error) {
    const message = redactSensitiveText(errorMessage(error));
    log.warn('KPW login failed', { error: message });
    return { success: false, message };
  } finally {
    if (pendingLogin === flow) pendingLogin = undefined;
  }
}

/** Ends the sign-in that waits for the user, if there is one. */
export function cancelPendingKpwAuthFlow(reason = 'cancelled'): void {
  if (!pendingLogin) return;
  pendingLogin.abort(new Error(`The sign-in has ended: ${reason}`));
  pendingLogin = undefined;
  log.info('KPW OAuth login flow cancelled', { reason });
}

/** Returns who has signed in inside the tool, or null. Never rejects. */
export async function getKpwUserProfile(execute = executeKpw): Promise<KpwUserProfile | null> {
  try {
    const operation = captureKpwLocalOperation();
    // There, a command without a token of its own would act for whoever is signed in to the application.
    if (execute === executeKpw && kpwSiteStrategy.resolve().hostOAuth) {
      throw new Error('KPW_IDENTITY_STRUCTURED_COMMAND_REQUIRED');
    }
    const { stdout } = await execute(['contact', 'user', 'get-self', '--format', 'json']);
    operation.assertCurrent();
    const employee = readEmployee(parseKpwJsonOutput(stdout.toString()));
    if (!employee) {
      log.warn('KPW user profile: no orgEmployeeModel in response');
      return null;
    }
    const { orgUserName, userId, orgName, depts } = employee;
    const [department] = Array.isArray(depts) ? (depts as unknown[]) : [];
    const deptName = isRecord(department) ? department.deptName : undefined;
    return Object.fromEntries(
      Object.entries({ orgUserName, userId, orgName, deptName }).filter(
        ([, value]) => typeof value === 'string',
      ),
    );
  } catch (error) {
    const message = redactSensitiveText(errorMessage(error));
    log.warn('Failed to get KPW user profile', { error: message });
    return null;
  }
}

/** Returns the member whom the tool's answer to "get-self" describes. */
export function readEmployee(answer: unknown): Record<string, unknown> | undefined {
  const [first] =
    isRecord(answer) && Array.isArray(answer.result) ? (answer.result as unknown[]) : [];
  return isRecord(first) && isRecord(first.orgEmployeeModel) ? first.orgEmployeeModel : undefined;
}

/** Signs the user out of the tool. Never rejects. */
export async function logoutKpw(
  signal?: AbortSignal,
  execute = executeKpw,
): Promise<OperationResult> {
  log.info('KPW logout');
  try {
    await kpwSiteStrategy.resolve().dispatch(
      async () => {
        if (execute === executeKpw && !(await findKpwProgram()))
          throw new Error(t('kpw.notInstalled'));
        const run = await execute(['auth', 'logout'], { timeoutMs: KPW_LOGOUT_TIMEOUT_MS, signal });
        assertSuccess(run);
      },
      async () => {
        const account = captureInternationalKpwAuth(() => !signal?.aborted);
        account.assertCurrent();
        cancelPendingKpwAuthFlow();
        await account.logout(signal);
      },
    );
    log.info('KPW logout completed');
    return { success: true, message: t('kpw.signedOut') };
  } catch (error) {
    const message = redactSensitiveText(errorMessage(error));
    log.error('KPW logout failed', { error: message });
    return { success: false, message };
  }
}

async function readToolStatus(execute: ExecuteKpw, signal?: AbortSignal): Promise<KpwAuthStatus> {
  const run = await execute(['auth', 'status', '--format', 'json'], {
    timeoutMs: statusTimeoutMs,
    signal,
  });
  if (readFailureType(run) === 'auth') return { authenticated: false };
  assertSuccess(run);
  const answer = parseKpwJsonOutput(run.stdout.toString());
  if (!isRecord(answer) || typeof answer.authenticated !== 'boolean') {
    throw new Error('The tool does not say whether the user is signed in');
  }
  const { authenticated, userName, corpName } = answer;
  return {
    authenticated,
    userName: typeof userName === 'string' ? userName : undefined,
    orgName: typeof corpName === 'string' ? corpName : undefined,
  };
}

/** The tool prints the address of the sign-in page, and ends when the user has finished there. */
async function loginWithTool(
  execute: ExecuteKpw,
  present: (step: SignInStep) => void,
  signal: AbortSignal,
): Promise<void> {
  let output = '';
  let isPresented = false;
  const stopped = linkedAbort(signal);
  const run = await execute(['auth', 'login', '--no-browser'], {
    timeoutMs: loginTimeoutMs,
    signal: stopped.signal,
    onOutput(chunk) {
      if (isPresented) return;
      output += chunk.toString();
      // The address is whole once something else follows it.
      const text = stripVTControlCharacters(output);
      const [, address, end] = /(https:\/\/[^\s"'<>]+)([^]?)/.exec(text) ?? [];
      if (!address || !end) return;
      isPresented = true;
      const url = appendAllWithPersonalOrgType(address);
      if (url) present({ url, expiresAt: Date.now() + loginTimeoutMs });
      else stopped.abort(new Error(t('kpw.signInPageRefused')));
    },
  });
  stopped.signal.throwIfAborted();
  if (run.error === 'CLI_TIMEOUT') throw new Error(t('cliTools.signInExpired'));
  assertSuccess(run);
}

function assertSuccess({ exitCode, stdout, stderr }: CliRun): void {
  if (exitCode === 0) return;
  const output = stderr.toString().trim() || stdout.toString();
  throw new Error(describeToolFailure(redactSensitiveText(output)) || t('cliTools.noAnswer'));
}

/**
 * Returns the address of the sign-in page that also offers the user's personal account. Returns undefined if it is the
 * address of another page.
 */
export function appendAllWithPersonalOrgType(address: string): string | undefined {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  const isSignInPage = url?.origin === TAMBLO_AUTH_ORIGIN && url.pathname === TAMBLO_AUTH_PATHNAME;
  if (!url || !isSignInPage || url.username || url.password) return undefined;
  const [given, ...others] = url.searchParams.getAll(KPW_AUTH_ORG_TYPE_KEY);
  if (given !== undefined) {
    const isWanted = given === KPW_AUTH_ORG_TYPE_ALL_WITH_PERSONAL && others.length === 0;
    return isWanted ? address : undefined;
  }
  const [page = '', ...fragment] = address.split('#');
  const separator = page.includes('?') ? (/[?&]$/.test(page) ? '' : '&') : '?';
  const parameter = `${KPW_AUTH_ORG_TYPE_KEY}=${KPW_AUTH_ORG_TYPE_ALL_WITH_PERSONAL}`;
  return [`${page}${separator}${parameter}`, ...fragment].join('#');
}
