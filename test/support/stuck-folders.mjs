// Loaded before a program that is ended while it deletes a folder: the files in it go, and it stays.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

fs.promises.rmdir = () => new Promise(() => {});
syncBuiltinESMExports();
