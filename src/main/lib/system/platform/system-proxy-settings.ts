import { readProgramOutput } from '../program-output.ts';
import type { RunProgram } from '../run-program.ts';

/** The operating system's manual proxy configuration. Each server is "host:port". */
export interface SystemProxySettings {
  http?: string;
  https?: string;
  socks?: string;
  /** An entry may hold several rules, separated by ";" or ",". */
  bypass: string[];
}

const queryOptions = { timeout: 3000 };

export async function readDarwinProxySettings(run: RunProgram): Promise<SystemProxySettings> {
  const text = await readProgramOutput(run, '/usr/sbin/scutil', ['--proxy'], queryOptions);
  const values = parseProxyDictionary(text)?.values;
  const server = (kind: string): string | undefined =>
    values?.get(`${kind}Enable`) === '1'
      ? toServer(values.get(`${kind}Proxy`), values.get(`${kind}Port`))
      : undefined;
  const bypass = parseSystemProxyBypass(text);
  return { http: server('HTTP'), https: server('HTTPS'), socks: server('SOCKS'), bypass };
}

/** Returns the exceptions in the macOS proxy dump, or none unless a manual proxy is in use. */
export function parseSystemProxyBypass(text: string): string[] {
  const dictionary = parseProxyDictionary(text);
  if (!dictionary) return [];
  const { values, exceptions } = dictionary;
  const read = (key: string): number => Number(values.get(key)) || 0;
  const isAutomatic = read('ProxyAutoConfigEnable') + read('ProxyAutoDiscoveryEnable') !== 0;
  const isManual = ['HTTPEnable', 'HTTPSEnable', 'SOCKSEnable'].some((key) => read(key) === 1);
  if (isAutomatic || !isManual) return [];
  return read('ExcludeSimpleHostnames') === 1 ? [...exceptions, '<local>'] : exceptions;
}

/** Returns the dump's top-level values and exceptions, or undefined if its braces do not balance. */
function parseProxyDictionary(text: string) {
  const values = new Map<string, string>();
  const exceptions: string[] = [];
  let depth = 0;
  let isInExceptions = false;
  for (const line of text.split(/\r?\n/)) {
    const [, key = '', value = ''] = /^(\w+)\s*:\s*(\S.*)$/.exec(line.trim()) ?? [];
    if (depth === 1) {
      values.set(key, value);
      isInExceptions = key === 'ExceptionsList' && /^<array>\s*\{$/.test(value);
    } else if (depth === 2 && isInExceptions && /^\d+$/.test(key)) {
      exceptions.push(value);
    }
    depth += line.split('{').length - line.split('}').length;
  }
  return depth === 0 ? { values, exceptions } : undefined;
}

export async function readWindowsProxySettings(run: RunProgram): Promise<SystemProxySettings> {
  const key = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Internet Settings`;
  const text = await readProgramOutput(run, 'reg.exe', ['query', key], queryOptions);
  const read = (name: string): string =>
    new RegExp(String.raw`^\s*${name} +REG_\w+ +(.*)`, 'm').exec(text)?.[1]?.trim() ?? '';
  if (Number(read('ProxyEnable')) !== 1) return { bypass: [] };
  // The value is one server for every scheme, or a list such as "http=a:80;https=b:80".
  const servers = read('ProxyServer').replaceAll(/(?<!\w)\w+:\/\//g, '');
  const bypass = [read('ProxyOverride')].filter(Boolean);
  if (!servers.includes('=')) return { http: servers, https: servers, bypass };
  const server = (kind: string) => new RegExp(`(?:^|;)${kind}=([^;]+)`).exec(servers)?.[1];
  return { http: server('http'), https: server('https'), socks: server('socks'), bypass };
}

/** Reads the desktop's proxy settings. A system without them has none. */
export async function readLinuxProxySettings(run: RunProgram): Promise<SystemProxySettings> {
  const schema = 'org.gnome.system.proxy';
  const { stdout, timedOut } = await run('gsettings', ['list-recursively', schema], queryOptions);
  if (timedOut) throw new Error('gsettings timed out');
  const lines = stdout.split('\n');
  /** Returns the texts or the number that a key holds. */
  const read = (key: string): string[] => {
    const prefix = `${schema}${key} `;
    const value = lines.find((line) => line.startsWith(prefix))?.slice(prefix.length) ?? '';
    return Array.from(value.matchAll(/'([^']*)'|^\d+$/g), ([number, text]) => text ?? number);
  };
  if (read(' mode')[0] !== 'manual') return { bypass: [] };
  const server = (kind: string) => toServer(read(`.${kind} host`)[0], read(`.${kind} port`)[0]);
  const bypass = read(' ignore-hosts');
  return { http: server('http'), https: server('https'), socks: server('socks'), bypass };
}

function toServer(host: string | undefined, port: string | undefined): string | undefined {
  if (!host || !Number(port)) return undefined;
  return `${host.includes(':') ? `[${host}]` : host}:${port}`;
}
