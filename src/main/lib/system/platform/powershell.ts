/** Returns the arguments that run a script. The script reads `$data`, so that no value becomes script text. */
export function toPowerShellArguments(
  script: string,
  data: Record<string, string | readonly string[]>,
): string[] {
  const json = Buffer.from(JSON.stringify(data)).toString('base64');
  const text = [
    "$ErrorActionPreference = 'Stop'",
    `$data = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${json}')) | ConvertFrom-Json`,
    script,
  ].join('\n');
  const encoded = Buffer.from(text, 'utf16le').toString('base64');
  return [
    '-NoProfile',
    '-NonInteractive',
    '-ExecutionPolicy',
    'Bypass',
    '-EncodedCommand',
    encoded,
  ];
}
