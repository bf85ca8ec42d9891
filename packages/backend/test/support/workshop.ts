import { pairMachine, type TestMachineOptions } from './machines'
import { openRoom } from './rooms'
import { makeTeam } from './teams'

/** A room in memory with a team: Ana its admin, Ben with a machine of his own, and Cleo. */
export async function openWorkshop(machineOptions?: TestMachineOptions) {
  const room = await openRoom()
  const team = await makeTeam(room, ['Ana', 'Ben', 'Cleo'])
  const machine = await pairMachine(room, machineOptions?.belongsToTeam ? team.ana : team.ben, machineOptions)
  return { room, ...team, machine, machineId: machine.machineId }
}
