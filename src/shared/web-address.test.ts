import { expect, test } from 'vitest';
import { completeWebAddress } from './web-address.ts';

test.each([
  [' search.example.com/tea ', 'https://search.example.com/tea'],
  ['localhost:8080', 'http://localhost:8080'],
  ['127.0.0.1', 'http://127.0.0.1'],
  ['127.0.0.1.example.com', 'https://127.0.0.1.example.com'],
  ['http://example.com', 'http://example.com'],
  ['', ''],
])('completes "%s"', (address, completed) => {
  expect(completeWebAddress(address)).toBe(completed);
});
