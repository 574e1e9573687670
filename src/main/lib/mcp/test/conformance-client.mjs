// The conformance suite starts this program as the client. It passes the server's address on to the test.
const [address] = process.argv.slice(-1);
const { CONFORMANCE_RELAY, MCP_CONFORMANCE_SCENARIO, MCP_CONFORMANCE_CONTEXT } = process.env;
const response = await fetch(CONFORMANCE_RELAY, {
  method: 'POST',
  body: JSON.stringify({
    address,
    scenario: MCP_CONFORMANCE_SCENARIO,
    context: MCP_CONFORMANCE_CONTEXT,
  }),
});
const report = await response.text();
if (report) console.error(report);
process.exitCode = response.ok ? 0 : 1;
