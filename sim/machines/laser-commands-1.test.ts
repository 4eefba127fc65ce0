/*
 * Runs the shared command cases against Sablo and Sablo Mini.
 */
import { testCommands } from './command-cases';

await testCommands(['Sablo', 'Sablo Mini']);
