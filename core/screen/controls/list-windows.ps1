# Prints the controls of the window called BRENNIC_WINDOW, else of the first whose title holds that, or without it of
# the one with the keyboard, as JSON.
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.UTF8Encoding]::new($false)

$maxDepth = 12
# A part of a huge list is better than none.
$maxControls = 1000
$deadline = [DateTime]::UtcNow.AddSeconds(8)

Add-Type -AssemblyName UIAutomationClient
Add-Type -AssemblyName UIAutomationTypes
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;

public static class Pixels {
  [DllImport("user32.dll")] static extern IntPtr SetThreadDpiAwarenessContext(IntPtr context);

  // By itself Windows tells the places on a scaled display as if it were not scaled.
  public static void UseReal() { SetThreadDpiAwarenessContext(new IntPtr(-3)); }
}
'@
[Pixels]::UseReal()

$walker = [Windows.Automation.TreeWalker]::RawViewWalker
$found = New-Object Collections.ArrayList

function Find-Window($part) {
  $holding = $null
  $window = $walker.GetFirstChild([Windows.Automation.AutomationElement]::RootElement)
  while ($window) {
    $title = [string]$window.Current.Name
    if ($title -eq $part) { return $window }
    if (-not $holding -and $title.IndexOf($part, [StringComparison]::OrdinalIgnoreCase) -ge 0) { $holding = $window }
    $window = $walker.GetNextSibling($window)
  }
  return $holding
}

function Find-Focused {
  $focused = [Windows.Automation.AutomationElement]::FocusedElement
  $element = $focused
  while ($element) {
    if ($element.Current.ControlType -eq [Windows.Automation.ControlType]::Window) { return $element }
    $element = $walker.GetParent($element)
  }
  return $focused
}

function Add-Controls($element, $depth) {
  try {
    $now = $element.Current
    $box = $now.BoundingRectangle
    if ($box.Width -gt 1 -and $box.Height -gt 1) {
      [void]$found.Add(@{
        name = $now.Name
        role = $now.ControlType.ProgrammaticName
        bounds = @{ x = [int]$box.X; y = [int]$box.Y; width = [int]$box.Width; height = [int]$box.Height }
        enabled = $now.IsEnabled
        focused = $now.HasKeyboardFocus
      })
    }
  } catch {
    # The control went away while it was read.
  }
  if ($depth -ge $maxDepth) { return }
  try {
    $child = $walker.GetFirstChild($element)
    while ($child -and $found.Count -lt $maxControls -and [DateTime]::UtcNow -lt $deadline) {
      Add-Controls $child ($depth + 1)
      $child = $walker.GetNextSibling($child)
    }
  } catch {
    # The control went away while its children were read.
  }
}

$start = if ($env:BRENNIC_WINDOW) { Find-Window $env:BRENNIC_WINDOW } else { Find-Focused }
if ($start) { Add-Controls $start 0 }
[Console]::Out.Write((ConvertTo-Json -InputObject $found.ToArray() -Depth 4 -Compress))
