import { createServer, type IncomingMessage, request, type Server, type ServerResponse } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { Random } from '../../src/data/testing/random';

const LONGEST_MS = 8000;
const UUID = /[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/g;

const hash = (text: string) => [...text].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) >>> 0, 7);

/** Mostly a moment, and now and then up to eight seconds. */
function holdMs(random: Random): number {
  const kind = random.next();
  if (kind < 0.6) return random.below(80);
  return random.below(kind < 0.85 ? 1000 : LONGEST_MS);
}

/**
 * The line between one window and the server. It holds back answers and notices, refuses requests, and closes
 * connections on which a request was carried out but not answered yet, which a browser then repeats by itself. What
 * becomes of a request follows from the seed and from how many of its kind there were before.
 */
export class BadLine {
  state: 'good' | 'bad' | 'down' = 'good';
  readonly #seen = new Map<string, number>();
  readonly #sockets = new Set<Duplex>();
  /** Ends the waiting of all that is held back when the line gets good. */
  #goodAgain = new AbortController();

  private constructor(
    private readonly listener: Server,
    private readonly target: URL,
    private readonly seed: string,
    private readonly tell: (event: string) => void,
  ) {}

  static async open(server: string, seed: string, tell: (event: string) => void): Promise<BadLine> {
    const listener = createServer({ keepAliveTimeout: 60_000 });
    const line = new BadLine(listener, new URL(server), seed, tell);
    listener.on('request', (asked, answer) => void line.#pass(asked, answer));
    listener.on('upgrade', (asked: IncomingMessage, socket: Duplex, head: Buffer) => line.#join(asked, socket, head));
    listener.on('connection', (socket: Socket) => {
      if (line.state === 'down') socket.destroy();
      else line.#keep(socket);
    });
    await new Promise<void>((resolve) => listener.listen(0, '127.0.0.1', resolve));
    return line;
  }

  get address(): string {
    const { port } = this.listener.address() as AddressInfo;
    return `http://${this.target.hostname}:${port}`;
  }

  become(state: 'good' | 'bad' | 'down'): void {
    this.state = state;
    if (state === 'down') for (const socket of this.#sockets) socket.destroy();
    if (state !== 'good') return;
    this.#goodAgain.abort();
    this.#goodAgain = new AbortController();
  }

  close(): void {
    this.become('down');
    this.listener.close();
  }

  #keep(socket: Duplex): void {
    this.#sockets.add(socket);
    socket.on('error', () => {});
    socket.on('close', () => this.#sockets.delete(socket));
  }

  #hold(milliseconds: number): Promise<void> {
    if (this.state === 'good') return Promise.resolve();
    return sleep(milliseconds, undefined, { signal: this.#goodAgain.signal }).catch(() => {});
  }

  /** What chance has in store for the next request or notice of this kind. */
  #next(kind: string): Random {
    const count = (this.#seen.get(kind) ?? 0) + 1;
    this.#seen.set(kind, count);
    return new Random(hash(`${this.seed} ${kind} ${count}`));
  }

  #headers(asked: IncomingMessage) {
    const { origin } = asked.headers;
    return { ...asked.headers, host: this.target.host, ...(origin && { origin: this.target.origin }) };
  }

  async #pass(asked: IncomingMessage, answer: ServerResponse): Promise<void> {
    const { method = 'GET', url = '/' } = asked;
    const name = `${method} ${url.split('?')[0]?.replace(UUID, (id) => id.slice(0, 4))}`;
    // A window that lacks a script waits for it, which is not what is played here.
    const isPlayed = this.state === 'bad' && /^\/(api|rest|storage|functions)\//.test(url);
    const chance = this.#next(`${method} ${url.split('?')[0]?.replace(UUID, 'id')}`);
    const fate = chance.next();
    const isRead = method === 'GET' || method === 'HEAD';
    const tell = (event: string) => isRead || this.tell(`${name}: ${event}`);
    const waits = [holdMs(chance), holdMs(chance)];
    const body = await asked.toArray().catch(() => null);
    if (!body) return;
    if (isPlayed && fate < 0.04) {
      tell('refused');
      return void answer.writeHead(503).end();
    }
    if (isPlayed && fate < 0.07) {
      tell('lost on its way');
      return void asked.socket.destroy();
    }
    if (isPlayed && !isRead && (waits[0] ?? 0) > 1000) {
      tell(`arrives ${waits[0]} ms late`);
      await this.#hold(waits[0] ?? 0);
    }
    // What is on its way arrives, also when the window has given it up.
    const sent = request(new URL(url, this.target), { method, headers: this.#headers(asked) });
    sent.on('error', () => asked.socket.destroy());
    sent.end(Buffer.concat(body));
    sent.on('response', async (reply) => {
      if (reply.headers['content-type']?.startsWith('text/event-stream')) {
        answer.writeHead(reply.statusCode ?? 502, reply.headers);
        answer.flushHeaders();
        answer.on('close', () => reply.destroy());
        return this.#passNotices(reply, answer, 'notice');
      }
      const text = await reply.toArray().catch(() => []);
      if (isPlayed && !isRead && fate < 0.2) {
        tell(`answered ${reply.statusCode}, and the connection closes before the answer`);
        return void asked.socket.destroy();
      }
      if (isPlayed) {
        const wait = isRead ? Math.min(waits[1] ?? 0, 1500) : (waits[1] ?? 0);
        if (wait > 1000) tell(`${reply.statusCode}, its answer is held back ${wait} ms`);
        await this.#hold(wait);
      } else tell(`${reply.statusCode}`);
      answer.writeHead(reply.statusCode ?? 502, reply.headers).end(Buffer.concat(text));
    });
  }

  /** Passes on what the server says by itself, late and in its order. */
  #passNotices(from: NodeJS.ReadableStream, to: NodeJS.WritableStream, kind: string): void {
    let earlier = Promise.resolve();
    const inOrder = (work: () => unknown) => {
      earlier = earlier.then(work).then(() => {});
    };
    from.on('data', (piece: Buffer) => {
      const wait = holdMs(this.#next(kind));
      inOrder(() => this.state === 'bad' && this.#hold(wait));
      inOrder(() => to.write(piece));
    });
    from.on('end', () => inOrder(() => to.end()));
    from.on('error', () => to.end());
  }

  #join(asked: IncomingMessage, socket: Duplex, head: Buffer): void {
    const server = connect(Number(this.target.port), this.target.hostname);
    this.#keep(socket);
    const lines = Object.entries(this.#headers(asked)).map(([name, value]) => `${name}: ${value}`);
    server.write(`${asked.method} ${asked.url} HTTP/1.1\r\n${lines.join('\r\n')}\r\n\r\n`);
    server.write(head);
    socket.pipe(server);
    this.#passNotices(server, socket, 'live change');
    server.on('error', () => socket.destroy());
    socket.on('close', () => server.destroy());
  }
}
