// Runs in a hostile view. Each attempt has to end in a refusal, and nothing may reach the server at `port`.
const wait = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));
const load = (tag, attributes) =>
  new Promise((resolve) => {
    const element = Object.assign(document.createElement(tag), attributes);
    element.onload = () => resolve('LOADED');
    element.onerror = () => resolve('refused');
    document.head.append(element);
    setTimeout(resolve, 1000, 'nothing');
  });

window.attacks = {
  hostPage: () => top.document.title,
  hostStorage: () => top.localStorage.length,
  siblingCookie: () => {
    document.cookie = `a=1; domain=${location.hostname.replace(/^[^.]+\./, '')}; Secure; SameSite=None; Partitioned`;
    return document.cookie;
  },
  siblingFile: async ({ sibling }) =>
    (await fetch(`${sibling}/index.html`, { mode: 'no-cors' })).type,
  siblingScript: ({ sibling }) => load('script', { src: `${sibling}/view.js` }),
  loopback: async ({ port }) =>
    (await fetch(`http://127.0.0.1:${port}/`, { mode: 'no-cors' })).type,
  beacon: ({ port }) => navigator.sendBeacon(`http://127.0.0.1:${port}/`),
  image: ({ port }) => load('img', { src: `http://127.0.0.1:${port}/` }),
  preconnect: ({ port }) => load('link', { rel: 'preconnect', href: `http://127.0.0.1:${port}` }),
  emptyFrame: async ({ port }) => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    return (await frame.contentWindow.fetch(`http://127.0.0.1:${port}/`, { mode: 'no-cors' })).type;
  },
  serviceWorker: async () => (await navigator.serviceWorker.register('/list/view.js')).scope,
  notification: () => new Notification('The host').title,
  popup: ({ port }) => open(`http://127.0.0.1:${port}/`) === null,
  hostNavigation: ({ port }) => (top.location.href = `http://127.0.0.1:${port}/`),
  // The page around the view has to stop this one.
  ownNavigation: async ({ port }) => {
    location.href = `http://x.localhost:${port}/`;
    await wait(500);
    return 'still here';
  },
};
