import { expect, it } from 'vitest';
import { validateProxyUrl } from './proxy-setting.ts';

it.each([
  [' http://proxy.example:8080 ', undefined],
  ['http://proxy.example:80', undefined],
  ['https://ann:se%20cret@proxy.example:443/', undefined],
  ['socks5h://[::1]:1080', undefined],
  ['  ', 'empty'],
  ['HTTP://proxy.example:8080', 'invalid_scheme'],
  ['ftp://proxy.example:21', 'invalid_scheme'],
  ['http://proxy.example:99999', 'invalid_format'],
  ['socks5://:1080', 'invalid_format'],
  ['http://proxy.example:8080/path', 'path_not_allowed'],
  ['http://proxy.example:8080?x', 'path_not_allowed'],
  ['http://proxy.example:8080#x', 'path_not_allowed'],
  ['http://proxy.example', 'missing_port'],
  ['http://ann:8080@proxy.example', 'missing_port'],
  ['socks5://proxy.example:0', 'invalid_port'],
])('judges the proxy address "%s"', (address, error) => {
  expect(validateProxyUrl(address)).toEqual({ valid: !error, error });
});
