// The entry point of the worker thread that converts one web page.

import { parentPort, workerData } from 'node:worker_threads';
import { htmlToText } from '#shared/html-text.ts';
import type { WebPage } from './page-text.ts';

const { html, url } = workerData as WebPage;
parentPort?.postMessage(await htmlToText(html, url));
