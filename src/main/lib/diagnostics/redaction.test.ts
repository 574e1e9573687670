import { expect, it } from 'vitest';
import { plantedSecrets } from '#test/planted-secrets.ts';
import { redactDiagnosticJson, redactDiagnosticText } from './redaction.ts';

it('removes secrets of more than fifty kinds, however they are wrapped', () => {
  const leaks = plantedSecrets.flatMap(({ kind, secret, text }) => {
    const wrapped = {
      plain: redactDiagnosticText(`before\n${text}\nafter`),
      'in a log entry': redactDiagnosticText(`[INFO] Sent ${JSON.stringify({ text, a: 1 })}`),
      'in a string of an entry': redactDiagnosticText(
        `[INFO] Sent ${JSON.stringify({ body: JSON.stringify({ text }) })}`,
      ),
      structured: JSON.stringify(redactDiagnosticJson({ messages: [{ text }] })),
    };
    return Object.entries(wrapped)
      .filter(([, result]) => result.includes(secret))
      .map(([wrapping, result]) => `${kind}, ${wrapping}: ${result}`);
  });
  expect(leaks).toEqual([]);
  expect(new Set(plantedSecrets.map(({ kind }) => kind)).size).toBeGreaterThan(50);
});

it('finds a named secret in any syntax, whatever characters it has', () => {
  const names = ['password', 'DB-PASSWORD', 'user.apiKey', 'X_ACCESS_TOKEN', 'Set-Cookie', '令牌'];
  const values = [
    'S',
    'a$S!',
    'a;S',
    'a,S',
    'a S',
    `a'S`,
    'a"S',
    'a\\S',
    'a}S',
    'a:S',
    'a=S',
    'S#1',
  ];
  const json = (name: string, value: unknown): string =>
    JSON.stringify({ a: 1, [name]: value, b: 2 });
  const quoted = (value: string): string => `'${value.replaceAll("'", '')}'`;
  const syntaxes: ((name: string, value: string) => string)[] = [
    json,
    (name, value) => json('text', json('text', json(name, value))),
    (name, value) => json(name, [{ value }]),
    (name, value) => JSON.stringify([name, value]),
    (name, value) => `Host: a\n${name}: ${value}\nAccept: b`,
    (name, value) => `[a]\n${name} = ${value}\nb = 2`,
    (name, value) => `export ${name.replaceAll(/[.-]/g, '_')}=${value}\nB=2`,
    (name, value) => `GET /x?a=1&${name}=${encodeURIComponent(value)}&b=2 200`,
    (name, value) => `tool --${name.toLowerCase()} ${quoted(value)} --b`,
    (name, value) => `config["${name}"] = ${JSON.stringify(value)};`,
    (name, value) => `'${name}' => ${quoted(value)},`,
    (name, value) => `${name} = """\n${value}\n"""`,
  ];
  const secret = 'Xk7pQ2mN';
  const leaks = syntaxes.flatMap((write) =>
    names.flatMap((name) =>
      values
        .map((value) => write(name, value.replace('S', secret)))
        .filter((text) => redactDiagnosticText(text).includes(secret)),
    ),
  );
  expect(leaks).toEqual([]);
});

it.each([
  '2026-01-01T10:00:00Z [INFO] [Turns] Refreshed the token in 5 ms {"subChat":"ab12cd34","ok":true}',
  '[WARN] [Auth] Sign-in failed {"code":"TOKEN_EXPIRED","status":401,"hasPassword":false}',
  'inputTokens: 1200, outputTokens: 45, max_tokens=4096',
  'GET https://api.example:8443/v1/@scope/package?page=2 200 12 ms',
  "Error: ENOENT: no such file or directory, open '/home/me/token.json'",
  'TypeError: x is not a function\n    at read (src/main/lib/a.ts:12:5)',
  'The password is wrong. Basic setup, bearer of news, digest sha256',
  'mkdir -p build/authors && tool --author me --passes 3',
  'sha256 9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08',
  'tests: pass: 12, fail: 0, from fe80:1234:a:b:c, at 10:20:30:40:50',
  'PWD=/home/me/project LANG=en src/a.ts:12:5: error',
])('leaves what is no secret: %s', (text) => {
  expect(redactDiagnosticText(text)).toBe(text);
});

it('keeps what surrounds a secret', () => {
  const kept = plantedSecrets.filter(({ text }) => text.includes('port') || text.includes('PORT'));
  expect(kept.length).toBeGreaterThan(5);
  for (const { text } of kept) expect(redactDiagnosticText(text)).toMatch(/port"?[:=> ]+80/i);
  const [key] = plantedSecrets.filter(({ kind }) => kind === 'PRIVATE KEY');
  const cut = key!.text.slice(key!.text.indexOf('\n') + 20);
  expect(redactDiagnosticText(`${cut}\nnext`)).toBe('[REDACTED]\nUser-Agent: kept\nnext');
});

it('shows which settings there are, but not what they hold', () => {
  const settings = {
    model: 'small',
    permissions: { allow: ['Bash(ls)'] },
    env: { PLAIN_NAME: 'hidden', EMPTY: '' },
    servers: [
      {
        args: ['--api-key', 'hidden', '--port', '80'],
        headers: { Accept: 'a', 'X-Own': 'hidden' },
      },
    ],
    variables: [
      { key: 'CLIENT_SECRET', value: 'hidden' },
      { key: 'REGION', value: 'eu' },
    ],
    usage: { totalTokens: 12, since: new Date(0) },
    password: 12345,
    apiKeyHelper: ['hidden'],
  };
  expect(redactDiagnosticJson(settings)).toEqual({
    model: 'small',
    permissions: { allow: ['Bash(ls)'] },
    env: { PLAIN_NAME: '[REDACTED]', EMPTY: '[REDACTED]' },
    servers: [
      {
        args: ['--api-key', '[REDACTED]', '--port', '80'],
        headers: { Accept: 'a', 'X-Own': '[REDACTED]' },
      },
    ],
    variables: [
      { key: 'CLIENT_SECRET', value: '[REDACTED]' },
      { key: 'REGION', value: 'eu' },
    ],
    usage: { totalTokens: 12, since: '1970-01-01T00:00:00.000Z' },
    password: '[REDACTED]',
    apiKeyHelper: '[REDACTED]',
  });
});

it('is not stalled by input that is made for it', () => {
  const pieces = ['a', '"', '\\"', ' ', 'password', 'password=', 'password: [', 'token: |\n '];
  pieces.push(
    '://a:',
    '<token ',
    '--token ',
    "'token', ",
    'mysql ',
    'login a ',
    `${'A'.repeat(64)}\n`,
  );
  pieces.push('a:', 'set -x ', 'docker login ', '<key>token</key>', 'token:\n- a');
  pieces.push('-----BEGIN PRIVATE KEY-----\n', '-----END PRIVATE KEY-----\n');
  for (const piece of pieces) {
    expect(redactDiagnosticText(piece.repeat(500_000 / piece.length))).not.toBe('');
  }
});
