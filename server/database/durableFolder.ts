import { fsyncSync } from 'node:fs';
import { PGlite } from '@electric-sql/pglite';
import { NodeFS } from '@electric-sql/pglite/nodefs';

/** How the database runs when each commit waits for the disk. The engine's own default leaves that to the system. */
export const durableStart = [
  ...PGlite.defaultStartParams.filter((parameter) => parameter !== '-F'),
  '-c',
  'wal_sync_method=fsync',
  // A commit that begins the log's next 16 MB would first fill them with zeros, and everybody waits for it.
  '-c',
  'wal_init_zero=off',
  // What the log took up once it keeps for later. By default that is up to 1 GB, which a nearly full disk needs back.
  '-c',
  'max_wal_size=96MB',
  // The system caches the files anyway, and filling a larger buffer with fresh memory costs more than reading them.
  '-c',
  'shared_buffers=16MB',
  // The default takes 0.4 s for 15 MB of pictures, and makes them no shorter. Other texts get as short with this one.
  '-c',
  'default_toast_compression=lz4',
];

interface OpenFile {
  /** The operating system's file descriptor. */
  nfd?: number;
}

function fileOperations(module: object): object {
  const files: unknown = Reflect.get(module, 'NODEFS');
  const operations: unknown = typeof files === 'object' && files ? Reflect.get(files, 'stream_ops') : null;
  if (typeof operations !== 'object' || !operations)
    throw new Error('This database engine cannot write through to the disk.');
  return operations;
}

/** A database folder that writes through to the disk when the database asks for it, so that a power cut costs nothing. */
export class DurableFolder extends NodeFS {
  constructor(
    folder: string,
    private readonly memory: WebAssembly.Memory,
  ) {
    super(folder);
  }

  override async init(...parameters: Parameters<NodeFS['init']>): ReturnType<NodeFS['init']> {
    const { emscriptenOpts } = await super.init(...parameters);
    const writeThrough = (module: object) => {
      Reflect.set(fileOperations(module), 'fsync', ({ nfd }: OpenFile) => {
        if (nfd !== undefined) fsyncSync(nfd);
        return 0;
      });
    };
    const preRun = [...[emscriptenOpts.preRun ?? []].flat(), writeThrough];
    return { emscriptenOpts: { ...emscriptenOpts, preRun, wasmMemory: this.memory } };
  }
}
