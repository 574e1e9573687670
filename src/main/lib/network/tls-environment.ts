const TLS_VERIFY_ENV_KEY = 'NODE_TLS_REJECT_UNAUTHORIZED';
/** Records what the switch said at launch, for diagnostics. Child processes never see it. */
const TLS_BASELINE_ENV_KEY = 'NUVIKWORK_TLS_LAUNCH_BASELINE';

/** Name the user's own authorities, for Node.js, OpenSSL and Python. */
export const authorityVariables = [
  'NODE_EXTRA_CA_CERTS',
  'SSL_CERT_FILE',
  'SSL_CERT_DIR',
  'REQUESTS_CA_BUNDLE',
] as const;

/** Removes the verification switch in every letter case, then copies the baseline into the environment. */
function restoreTlsVerification(environment: NodeJS.ProcessEnv, baseline: NodeJS.ProcessEnv): void {
  for (const name of Object.keys(environment)) {
    if (name.toUpperCase() === TLS_VERIFY_ENV_KEY) delete environment[name];
  }
  Object.assign(environment, baseline);
}

/** Notes the switch's launch-time values before they are replaced. The first record stays. */
export function recordTlsBaseline(environment: NodeJS.ProcessEnv): void {
  const variants = Object.entries(environment).filter(
    ([name]) => name.toUpperCase() === TLS_VERIFY_ENV_KEY,
  );
  environment[TLS_BASELINE_ENV_KEY] ??= JSON.stringify(Object.fromEntries(variants));
}

/** Turns certificate verification on, whatever the environment said. */
export function enforceTlsVerification(environment: NodeJS.ProcessEnv): void {
  restoreTlsVerification(environment, { [TLS_VERIFY_ENV_KEY]: '1' });
  // By itself, Node.js does not trust the authorities that an organisation has installed on its computers.
  environment.NODE_USE_SYSTEM_CA ??= '1';
}

/** Returns a copy of the environment for a child process, with certificate verification on. */
export function resolveTlsRuntimeEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { [TLS_BASELINE_ENV_KEY]: _baseline, ...copy } = environment;
  enforceTlsVerification(copy);
  return copy;
}

/** Returns this process's environment in the form that child processes start from. */
export function getTlsBaselineProcessEnvironment(): NodeJS.ProcessEnv {
  return resolveTlsRuntimeEnvironment(process.env);
}
