const packageArgument = /\.nkapp"?$/i;

/** Offers to install the application packages that a launch names. On Linux, they are installed from the window only. */
export async function openPackages(
  args: readonly string[],
  cwd: string,
  source: 'startup' | 'second-instance',
): Promise<void> {
  if (process.platform === 'linux' || !args.some((text) => packageArgument.test(text))) return;
  const { acceptOpenedPackages } = await import('#main/lib/apps/market/opened-packages.ts');
  await acceptOpenedPackages(args, cwd, source);
}
