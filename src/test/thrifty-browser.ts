/** Save processor time. Most scripts of a test end before optimised code would pay off. */
export const thriftyBrowserOptions = [
  '--js-flags=--no-maglev,--no-turbofan',
  '--in-process-gpu',
  '--enable-features=NetworkServiceInProcess2',
  // Otherwise the browser keeps a process in reserve for the next page. Sites still have their own.
  '--renderer-process-limit=1',
  // This process would only start those that the options above leave out.
  '--no-unsandboxed-zygote',
];
