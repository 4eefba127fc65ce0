/*
 * Runs the shared command cases for a single machine, Gavro.
 */
import { testCommands } from './command-cases';

await testCommands(['Gavro']);
