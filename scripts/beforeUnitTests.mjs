// Worker threads run built files, also under test.
import { buildServer } from './prepare.mjs';

export async function setup() {
  await buildServer();
}
