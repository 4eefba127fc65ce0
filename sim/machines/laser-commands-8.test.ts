/*
 * Runs the shared command cases for a single machine, Fennow Max.
 */
import { testCommands } from './command-cases';

await testCommands(['Fennow Max']);
