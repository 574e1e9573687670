// Gives pages real mouse and keyboard input, which scripts cannot. Meanwhile the browser shows a bar of its own.

import { assertNotStopped, stopAgent } from './agent-tabs.js';

const idleMs = 5000;
const barAnimationMs = 250;
/** The tabs under control, with the timer that ends it. */
const attached = new Map();

chrome.debugger.onDetach.addListener(({ tabId }, reason) => {
  clearTimeout(attached.get(tabId));
  attached.delete(tabId);
  if (reason === 'canceled_by_user') stopAgent(tabId);
});

/** Controls the tab from now on. The browser's bar may move the page, so do this before you look for a place in it. */
export async function takeControl(tabId) {
  if (!attached.has(tabId)) await attach(tabId);
  clearTimeout(attached.get(tabId));
  attached.set(
    tabId,
    setTimeout(() => letGo(tabId), idleMs),
  );
}

async function attach(tabId) {
  await chrome.debugger.attach({ tabId }, '1.3').catch((error) => {
    // A service worker that was ended before has left its session open.
    if (!/already attached/i.test(error.message)) throw error;
  });
  // A page that the user does not look at would ignore the input.
  await chrome.debugger.sendCommand({ tabId }, 'Emulation.setFocusEmulationEnabled', {
    enabled: true,
  });
  await new Promise((resolve) => setTimeout(resolve, barAnimationMs));
}

function letGo(tabId) {
  // The browser reports only the sessions that it ends itself.
  attached.delete(tabId);
  chrome.debugger.detach({ tabId }).catch(() => {});
}

export async function sendCommand(tabId, method, params) {
  await takeControl(tabId);
  return chrome.debugger.sendCommand({ tabId }, method, params);
}

export async function clickAt(tabId, { x, y }) {
  await assertNotStopped(tabId);
  const mouse = { x, y, button: 'left', clickCount: 1 };
  await sendCommand(tabId, 'Input.dispatchMouseEvent', { type: 'mouseMoved', x, y });
  await sendCommand(tabId, 'Input.dispatchMouseEvent', { type: 'mousePressed', ...mouse });
  // The answer does not come while the page shows a dialog.
  const released = sendCommand(tabId, 'Input.dispatchMouseEvent', {
    type: 'mouseReleased',
    ...mouse,
  });
  await Promise.race([released, new Promise((resolve) => setTimeout(resolve, 2000))]);
}

const keys = {
  Enter: { code: 'Enter', windowsVirtualKeyCode: 13, text: '\r' },
  Tab: { code: 'Tab', windowsVirtualKeyCode: 9 },
  Escape: { code: 'Escape', windowsVirtualKeyCode: 27 },
  Backspace: { code: 'Backspace', windowsVirtualKeyCode: 8 },
  Delete: { code: 'Delete', windowsVirtualKeyCode: 46 },
  Space: { code: 'Space', key: ' ', windowsVirtualKeyCode: 32, text: ' ' },
  ArrowLeft: { code: 'ArrowLeft', windowsVirtualKeyCode: 37 },
  ArrowUp: { code: 'ArrowUp', windowsVirtualKeyCode: 38 },
  ArrowRight: { code: 'ArrowRight', windowsVirtualKeyCode: 39 },
  ArrowDown: { code: 'ArrowDown', windowsVirtualKeyCode: 40 },
  PageUp: { code: 'PageUp', windowsVirtualKeyCode: 33 },
  PageDown: { code: 'PageDown', windowsVirtualKeyCode: 34 },
  Home: { code: 'Home', windowsVirtualKeyCode: 36 },
  End: { code: 'End', windowsVirtualKeyCode: 35 },
};
export const keyNames = Object.keys(keys);

export async function pressKey(tabId, name) {
  await assertNotStopped(tabId);
  const key = { key: name, ...keys[name] };
  await sendCommand(tabId, 'Input.dispatchKeyEvent', {
    type: key.text ? 'keyDown' : 'rawKeyDown',
    ...key,
  });
  await sendCommand(tabId, 'Input.dispatchKeyEvent', { type: 'keyUp', ...key, text: undefined });
}

export async function insertText(tabId, text) {
  await assertNotStopped(tabId);
  await sendCommand(tabId, 'Input.insertText', { text });
}

/** Returns a JPEG of the visible part of the page, in base64. */
export async function takePicture(tabId) {
  const { cssVisualViewport } = await sendCommand(tabId, 'Page.getLayoutMetrics');
  const { pageX, pageY, clientWidth, clientHeight } = cssVisualViewport;
  const { data } = await sendCommand(tabId, 'Page.captureScreenshot', {
    format: 'jpeg',
    quality: 75,
    clip: {
      x: pageX,
      y: pageY,
      width: clientWidth,
      height: clientHeight,
      scale: Math.min(1, 1400 / clientWidth),
    },
  });
  return data;
}
