// Connects the extension to the application: through the program that the browser starts for it or, only if that is not
// installed, through the application's local port.

import { createNonce, createProof, readRelayKey } from './relay-proof.js';

const nativeHost = 'com.nuvikwork.browser_relay';
const port = 17373;
const retryAlarm = 'connect';
const proofTimeoutMs = 10_000;

export class Connection {
  #onMessage;
  #onOpen;
  #send;
  #isConnecting = false;
  #failures = 0;

  constructor({ onMessage, onOpen }) {
    this.#onMessage = onMessage;
    this.#onOpen = onOpen;
  }

  get isOpen() {
    return this.#send !== undefined;
  }

  /** Connects now, and again after each interruption. */
  start() {
    chrome.alarms.create(retryAlarm, { periodInMinutes: 0.5 });
    chrome.alarms.onAlarm.addListener(({ name }) => name === retryAlarm && this.connect());
    this.connect();
  }

  async connect() {
    if (this.isOpen || this.#isConnecting) return;
    this.#isConnecting = true;
    try {
      // Starting a program is dear. Without a sign of the application, that is tried every two minutes only.
      const isTurn = this.#failures % 4 === 0;
      const isRunning = await isApplicationRunning();
      const outcome = isRunning || isTurn ? await this.#connectNative() : 'failed';
      const isConnected =
        outcome === 'connected' ||
        (outcome === 'missing' && isRunning && (await this.#connectSocket()));
      this.#failures = isConnected ? 0 : this.#failures + 1;
    } finally {
      this.#isConnecting = false;
    }
  }

  send(message) {
    this.#send?.(message);
  }

  /**
   * Resolves to "connected" with the first message, because a failure is only reported later: "missing" if the program is
   * not installed, and otherwise "failed".
   */
  #connectNative() {
    return new Promise((resolve) => {
      const native = chrome.runtime.connectNative(nativeHost);
      native.onMessage.addListener((message) => {
        if (message.method === 'connected') {
          this.#open((answer) => native.postMessage(answer));
          resolve('connected');
        } else this.#onMessage(message);
      });
      native.onDisconnect.addListener(() => {
        // Reading the error also keeps the browser from logging it.
        const { message = '' } = chrome.runtime.lastError ?? {};
        this.#close();
        resolve(/host not found/i.test(message) ? 'missing' : 'failed');
      });
    });
  }

  /** Resolves to whether the application has answered. Another program there cannot prove that it knows the key. */
  async #connectSocket() {
    const key = await readRelayKey();
    if (!key) return false;
    const extensionNonce = createNonce();
    const socket = new WebSocket(`ws://127.0.0.1:${port}/extension?nonce=${extensionNonce}`);
    const first = await readFirstMessage(socket);
    const { nonce: relayNonce, proof } = first?.params ?? {};
    const connection = { port, extensionNonce, relayNonce };
    const [expected, own] = await Promise.all(
      ['relay', 'extension'].map((sender) => createProof(key, sender, connection)),
    );
    if (proof !== expected || socket.readyState !== WebSocket.OPEN) {
      socket.close();
      return false;
    }
    const send = (message) => socket.send(JSON.stringify(message));
    socket.addEventListener('message', ({ data }) => this.#onMessage(JSON.parse(data)));
    socket.addEventListener('close', () => this.#close());
    send({ method: 'prove', params: { proof: own } });
    this.#open(send);
    return true;
  }

  #open(send) {
    this.#send = send;
    this.#onOpen();
  }

  #close() {
    if (!this.#send) return;
    this.#send = undefined;
    setTimeout(() => this.connect(), 2000);
  }
}

/** Resolves to undefined if the connection ends, or nothing comes in time. */
function readFirstMessage(socket) {
  return new Promise((resolve) => {
    socket.addEventListener('message', ({ data }) => resolve(parse(data)), { once: true });
    socket.addEventListener('close', () => resolve());
    setTimeout(resolve, proofTimeoutMs);
  });
}

function parse(text) {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function isApplicationRunning() {
  return fetch(`http://127.0.0.1:${port}/`).then(
    () => true,
    () => false,
  );
}
