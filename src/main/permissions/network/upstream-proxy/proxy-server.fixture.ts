import { createServer, request as httpRequest } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import type { TestContext } from 'node:test';

interface ProxyServerOptions {
  password?: string;
  /** Of the server behind it, on this computer. */
  target?: number;
}

/** A company's proxy. It knows every name, and all of them lead to the one server behind it. */
export async function startProxyServer(t: TestContext, { password, target }: ProxyServerOptions = {}) {
  const behind = createServer((request, response) => {
    response.setHeader('connection', 'close').end(`${request.headers.host} ${request.url}`);
  });
  const targetPort = () => target ?? (behind.address() as AddressInfo).port;
  const seen: string[] = [];
  const isRefused = (header: string | undefined) =>
    password !== undefined && header !== `Basic ${Buffer.from(`me:${password}`).toString('base64')}`;
  const proxy = createServer((request, response) => {
    const refused = isRefused(request.headers['proxy-authorization']);
    seen.push(`${refused ? 'refused ' : ''}${request.method} ${request.url}`);
    if (refused) return void response.writeHead(407, { 'proxy-authenticate': 'Basic realm="corp"' }).end();
    const { pathname, host } = new URL(request.url!);
    const { 'proxy-authorization': _password, ...headers } = request.headers;
    const onward = { port: targetPort(), method: request.method, path: pathname, headers: { ...headers, host } };
    const forwarded = httpRequest(onward, (answer) => {
      response.writeHead(answer.statusCode!, answer.headers);
      answer.pipe(response);
    });
    request.pipe(forwarded);
  });
  proxy.on('connect', (request, client) => {
    const refused = isRefused(request.headers['proxy-authorization']);
    seen.push(`${refused ? 'refused ' : ''}CONNECT ${request.url}`);
    client.on('error', () => client.destroy());
    if (refused) return void client.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n');
    const server = connect(targetPort(), '127.0.0.1');
    server.on('error', () => client.destroy());
    client.write('HTTP/1.1 200 Connection established\r\n\r\n');
    client.pipe(server).pipe(client);
  });
  for (const server of [behind, proxy]) {
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    t.after(() => {
      server.closeAllConnections();
      server.close();
    });
  }
  const { port } = proxy.address() as AddressInfo;
  return { port, url: `http://127.0.0.1:${port}`, seen };
}
