const ticketOptions = ['--exchange-ticket', '--ticket-context', '--auth-dir'];
const environmentOptions = new Set([
  '--endpoint',
  '--base-url',
  '--login-url',
  '--env',
  '--public',
  '--intl',
  '--overseas',
  '--international',
  '--global',
  '--feltoapps',
  '--torvane',
  '--internal',
  '--intranet',
]);

function asksForHelp(args: readonly string[]): boolean {
  // After another option, it may be that option's value, and the command would run.
  const firstOption = args.find((arg) => arg.startsWith('-'));
  return args[0] === 'help' || firstOption === '--help' || firstOption === '-h';
}

/** Returns whether the arguments lead the tool to another account or service than the application has chosen. */
export function hasFeltoAuthenticationOverride(args: readonly string[]): boolean {
  const [command = ''] = args;
  const options = args.map((arg) => arg.split('=', 1)[0]!);
  if (options.some((option) => ticketOptions.includes(option))) return true;
  if (asksForHelp(args)) return false;
  if (options.includes('--profile') && !/^profiles?$/.test(command)) return true;
  const isForbidden = (option: string): boolean =>
    environmentOptions.has(option) && !(option === '--endpoint' && command === 'agent');
  return (
    options.some(isForbidden) ||
    (['login', 'auth'].includes(command) && args.some((arg) => /^https?:\/\//i.test(arg)))
  );
}

/** Returns whether the tool would sign the user in, and not only say whether it has. */
export function isFeltoSignIn(args: readonly string[]): boolean {
  const isLogin = args[0] === 'login' || (args[0] === 'auth' && args[1] === 'login');
  return isLogin && !args.includes('--check') && !asksForHelp(args);
}
