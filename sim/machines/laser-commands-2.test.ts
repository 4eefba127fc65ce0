/*
 * Runs the shared command cases against the Sablo Max alone.
 */
import { testCommands } from './command-cases';

await testCommands(['Sablo Max']);
