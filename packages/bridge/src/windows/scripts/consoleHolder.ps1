# Finds, holds and ends the console hosts of the bridge's terminals. $source is the text of VarloConsoles.cs.
# A request is "VERB ID ARGUMENT"; an answer is "WORD ID" and what belongs to the word.
$ErrorActionPreference = 'Stop'
$held = @{}
$ready = $false
try {
  Add-Type -TypeDefinition $source
  $ready = [VarloConsoles]::SelfCheck()
} catch { }

function Ticks($ms) { [long]$ms * 10000 + 116444736000000000 }

# Only a number that no process has counts as gone; every other failure is thrown.
function Find-Process($number) {
  try { [Diagnostics.Process]::GetProcessById([int]$number) } catch [ArgumentException] { $null }
}

function Lock-Host($id, $number, $created) {
  $process = $null
  try {
    $process = Find-Process $number
    if (-not $process) { return 'gone' }
    if (-not $ready) { return 'denied' }
    # Asking for the handle opens it for good. As a method it throws, where the property would only be empty.
    $found = [VarloConsoles]::CreatedAt($process.get_Handle())
    if ("$found" -ne $created -or $process.get_HasExited()) { return 'gone' }
    $held[$id] = $process
    $process = $null
    'held'
  } catch {
    'denied'
  } finally {
    if ($process) { $process.Dispose() }
  }
}

function Unlock-Host($id) {
  if ($held[$id]) { $held[$id].Dispose() }
  $held.Remove($id)
}

function Search-Console($id, $shell, $since, $endsHost) {
  $console = $held[$id]
  if (-not $console) { return 'unknown' }
  if ($console.get_HasExited()) { return 'gone' }
  if (-not $ready) { return 'uncertain helper' }
  $number = $console.Id
  $members = [VarloConsoles]::Members($number, (Ticks $since), [int]$shell)
  if ($null -eq $members) { return 'uncertain scan' }
  if (-not $endsHost) { if ($members) { return "members $members" } else { return 'members -' } }
  if ($members) { return "attached $members" }
  $console.Kill()
  Unlock-Host $id
  "ended $number"
}

function Test-Alive($number, $before) {
  try {
    $process = Find-Process $number
    if (-not $process) { return 'no' }
    $process.Dispose()
    if (-not $ready) { return 'unknown' }
    if ([VarloConsoles]::CreationOf([int]$number) -le (Ticks $before)) { 'yes' } else { 'no' }
  } catch {
    'unknown'
  }
}

function Get-Answer($verb, $id, $argument) {
  $parts = "$argument".Split(',')
  switch ($verb) {
    'whoami' { 'user ' + [Security.Principal.WindowsIdentity]::GetCurrent().User.Value }
    'bind' {
      if (-not $ready) { return 'unbound' }
      [VarloConsoles]::Bind([int]$parts[0], (Ticks $parts[1]), (Ticks $parts[2]), [int]$parts[3])
    }
    'hold' { Lock-Host $id $parts[0] $parts[1] }
    'scan' { Search-Console $id $parts[0] $parts[1] $false }
    'end' { Search-Console $id $parts[0] $parts[1] $true }
    'endmembers' {
      if (-not $ready -or -not $held[$id]) { return 'endedmembers 0' }
      'endedmembers ' + [VarloConsoles]::EndMembers($held[$id].Id, "$argument")
    }
    'alive' { 'alive ' + (Test-Alive $parts[0] $parts[1]) }
    'release' { Unlock-Host $id; 'done' }
    default { 'done' }
  }
}

while ($null -ne ($line = [Console]::In.ReadLine())) {
  $verb, $id, $argument = $line.Split(' ')
  try { $word, $rest = (Get-Answer $verb $id $argument).Split(' ') } catch { $word, $rest = 'failed', '' }
  [Console]::Out.WriteLine("$word $id $rest".Trim())
  [Console]::Out.Flush()
}
